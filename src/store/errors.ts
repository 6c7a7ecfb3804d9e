import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { platform } from '@/platform'
import { normalizePagePath } from '@/platform/address'

const MAX_ENTRIES = 100

interface ErrorReport {
  err: string
  /** Where it arose. */
  info: string
  time: string
  /** The page on top when left out. */
  route?: string
}

export interface ErrorEntry extends ErrorReport {
  route: string
  appVersionCode: string
  dbMigrationVersion: string
}

const stored = (key: string) => String(platform.storage.get(key) ?? '')

/** The latest errors, newest first, for as long as the application runs. */
export const useErrorStore = defineStore('error', () => {
  const logs = shallowRef<readonly ErrorEntry[]>([])
  return {
    logs,
    add(report: ErrorReport) {
      const route = normalizePagePath(report.route || platform.navigation.pages().at(-1)?.route || '')
      const entry = {
        ...report,
        route: route ? `/${route}` : '',
        appVersionCode: stored('appVersionCode'),
        dbMigrationVersion: stored('dbMigrationVersion'),
      }
      logs.value = [entry, ...logs.value].slice(0, MAX_ENTRIES)
    },
    clear() {
      logs.value = []
    },
  }
})
