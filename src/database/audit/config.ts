import { getSystemConfig } from '@/database/system-config'

export const DAY_MS = 86_400_000

/** What applies while the setting "auditLogConfig" says nothing else. A limit of 0 is none. */
const DEFAULT_CONFIG = {
  enabled: true,
  auditQueryEnabled: false,
  queryDetailEnabled: false,
  retentionDays: 30,
  maxSizeBytes: 1_073_741_824,
  /** Rows that have to go for their size are written to a file first. */
  archiveEnabled: true,
  archiveRetentionDays: 30,
  archiveMaxFiles: 30,
  archiveMaxBytes: 20_971_520,
  /** Longest text of a column, in characters. */
  detailMaxLen: 8_000,
}

export type AuditConfig = typeof DEFAULT_CONFIG

let config = DEFAULT_CONFIG

/** As it was last loaded. */
export const getAuditConfigSync = (): AuditConfig => config

export async function loadAuditConfig(): Promise<AuditConfig> {
  config = { ...DEFAULT_CONFIG, ...(await getSystemConfig<Partial<AuditConfig>>('auditLogConfig')) }
  return config
}
