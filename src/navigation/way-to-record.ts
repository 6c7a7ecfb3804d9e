import type { PageQuery } from '@/platform'
import type { RecordKind } from '@/records/kinds'

/** The page that opens when the doctor selects another record of the resident. */
export interface DetailTarget {
  url: string
  params?: PageQuery
  /** Message that appears when the page opens. */
  notice?: string
}
export type DetailResult = DetailTarget | { error: string }

export interface DetailQuery {
  certNum: string
  /** Asks the doctor a question. The time limit of the look-up is paused meanwhile. */
  ask<T>(question: () => Promise<T>): Promise<T>
}

export type DetailResolver = (resident: DetailQuery) => Promise<DetailResult>

/** Finds the page for a kind of record. Gets the kind, because several kinds can share a resolver. */
export type KindDetailResolver = (resident: DetailQuery, kind: RecordKind) => Promise<DetailResult>
