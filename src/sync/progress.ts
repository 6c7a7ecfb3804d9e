/** How far the synchronisation is, for whoever shows it. It goes on whether or not anyone looks. */
import { reactive } from 'vue'

export interface SyncStep {
  title: string
  state: 'waiting' | 'running' | 'done' | 'failed'
  /** What came of it, in the doctor's words. */
  text: string
  /** What the doctor should know although it is done. */
  note?: string
}

/** One kind of records. */
export interface KindProgress extends SyncStep {
  /** The highest page that brought records, and how many pages there are when the server tells. */
  current: number
  pages?: number
  downloaded: number
  saved: number
  saveFail: number
  /** Why the last page that wasn't saved wasn't. */
  failMsg: string
}

export const createStep = (title: string): SyncStep => ({ title, state: 'waiting', text: '' })

export const createKindProgress = (title: string): KindProgress => ({
  ...createStep(title),
  current: 0,
  downloaded: 0,
  saved: 0,
  saveFail: 0,
  failMsg: '',
})

interface SyncProgress {
  running: boolean
  /** The latest run's, also after it has ended. */
  reference: SyncStep[]
  records: KindProgress[]
  /** The records' progress covers the page while they are being downloaded. */
  coversPage: boolean
}

export const syncProgress = reactive<SyncProgress>({
  running: false,
  reference: [],
  records: [],
  coversPage: false,
})

/** By this the server has accepted the account of the latest run, whatever comes of the rest. */
export const hasReceivedAnything = (): boolean =>
  [...syncProgress.reference, ...syncProgress.records].some(({ state }) => state === 'done') ||
  syncProgress.records.some(({ downloaded }) => downloaded > 0)
