/*
 * Keeps error reports in memory, together with the page and the versions read from storage when
 * each was added. Each change assigns a new array to `logs`, because a shallow ref doesn't notice
 * changes inside the old one.
 */
import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { platform } from '@/platform'
import { normalizePagePath } from '@/platform/address'

const MAX_ERROR_ENTRIES = 100

interface ErrorReport {
  err: string
  /** Where the error occurred. */
  info: string
  time: string
  /** The top page by default. */
  route?: string
}

export interface ErrorEntry extends ErrorReport {
  route: string
  appVersionCode: string
  dbMigrationVersion: string
}

const readStoredText = (key: string) => String(platform.storage.get(key) ?? '')

/** The latest errors since the start of the application, newest first. */
export const useErrorStore = defineStore('error', () => {
  const logs = shallowRef<readonly ErrorEntry[]>([])
  return {
    logs,
    add(report: ErrorReport) {
      // An empty `route` also falls back to the top page. Without any page it stays empty and gets
      // no slash.
      const route = normalizePagePath(report.route || platform.navigation.pages().at(-1)?.route || '')
      const entry = {
        ...report,
        route: route ? `/${route}` : '',
        appVersionCode: readStoredText('appVersionCode'),
        dbMigrationVersion: readStoredText('dbMigrationVersion'),
      }
      // The newest entry is in front, so the cut drops the oldest.
      logs.value = [entry, ...logs.value].slice(0, MAX_ERROR_ENTRIES)
    },
    clear() {
      logs.value = []
    },
  }
})
