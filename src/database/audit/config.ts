import { getSystemConfig } from '@/database/system-config'

export const DAY_MS = 86_400_000

/** Defaults for the setting "auditLogConfig". A limit of 0 means no limit. */
const DEFAULT_CONFIG = {
  enabled: true,
  auditQueryEnabled: false,
  queryDetailEnabled: false,
  retentionDays: 30,
  maxSizeBytes: 1_073_741_824,
  /** Writes rows to a file before they are removed because of the log's size. */
  archiveEnabled: true,
  archiveRetentionDays: 30,
  archiveMaxFiles: 30,
  archiveMaxBytes: 20_971_520,
  /** The maximum number of characters per column. */
  detailMaxLen: 8_000,
}

export type AuditConfig = typeof DEFAULT_CONFIG

let loadedConfig = DEFAULT_CONFIG

/** Returns the configuration as it was last loaded. */
export const getAuditConfigSync = (): AuditConfig => loadedConfig

export async function loadAuditConfig(): Promise<AuditConfig> {
  loadedConfig = { ...DEFAULT_CONFIG, ...(await getSystemConfig<Partial<AuditConfig>>('auditLogConfig')) }
  return loadedConfig
}
