import type { PageQuery } from '@/platform'
import type { RecordKind } from '@/records/kinds'

/** Where a click on another of the resident's records leads, or why it leads nowhere. */
export interface DetailTarget {
  url: string
  params?: PageQuery
  /** Said when the page opens. */
  notice?: string
}
export type DetailAnswer = DetailTarget | { error: string }

export interface DetailQuery {
  certNum: string
  /** Puts a question to the doctor: the time limit of a look-up doesn't run while they read it. */
  ask<T>(question: () => Promise<T>): Promise<T>
}

export type DetailResolver = (resident: DetailQuery) => Promise<DetailAnswer>

/** What a kind of records says of it; the kind comes along for those that several share. */
export type KindDetailResolver = (resident: DetailQuery, kind: RecordKind) => Promise<DetailAnswer>
