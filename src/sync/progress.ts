/** Progress of the synchronisation, which continues after its page was closed. */
import { reactive } from 'vue'

export interface SyncStep {
  title: string
  state: 'waiting' | 'running' | 'done' | 'failed'
  /** The result, shown to the doctor. */
  text: string
  /** A hint for the doctor, although the step has succeeded. */
  note?: string
}

export interface KindProgress extends SyncStep {
  /** The number of the last page that had records. `pages` is the total number, if the server sends it. */
  current: number
  pages?: number
  downloaded: number
  saved: number
  saveFail: number
  /** Why a record couldn't be saved. Holds only the latest reason. */
  failMsg: string
}

export const createSyncStep = (title: string): SyncStep => ({ title, state: 'waiting', text: '' })

export const createKindProgress = (title: string): KindProgress => ({
  ...createSyncStep(title),
  current: 0,
  downloaded: 0,
  saved: 0,
  saveFail: 0,
  failMsg: '',
})

interface SyncProgress {
  running: boolean
  /** Steps of the latest synchronisation, kept after its end. */
  reference: SyncStep[]
  records: KindProgress[]
  /** Whether a popup with the progress of the records covers the page. */
  coversPage: boolean
}

export const syncProgress = reactive<SyncProgress>({
  running: false,
  reference: [],
  records: [],
  coversPage: false,
})

/** Whether the latest synchronisation has received any data, which means that the server has accepted the account. */
export const hasReceivedData = (): boolean =>
  [...syncProgress.reference, ...syncProgress.records].some(({ state }) => state === 'done') ||
  syncProgress.records.some(({ downloaded }) => downloaded > 0)
