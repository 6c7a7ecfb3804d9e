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

/** Tells a resolver for which resident to find the page. */
export interface DetailResolverContext {
  certNum: string
  /** Asks the doctor a question, and pauses the time limit of the look-up until the answer. */
  ask<T>(question: () => Promise<T>): Promise<T>
}

/** Finds the page with a resident's record, or the reason why there is none. */
export type DetailResolver = (resident: DetailResolverContext) => Promise<DetailResult>

/** Finds the page for a kind of record. Gets the kind, because several kinds can share a resolver. */
export type KindDetailResolver = (resident: DetailResolverContext, kind: RecordKind) => Promise<DetailResult>
