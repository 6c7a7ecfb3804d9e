import { type KindsLoading, type KindWith, recordKinds } from '@/records/kinds'
import type { UploadKind } from './types'

const kinds: KindsLoading<{ upload: () => Promise<UploadKind> }> = recordKinds

/** The kinds of records that go to the server. */
export type UploadKindName = KindWith<{ upload: unknown }>

/** How they do. */
export const uploadOf = (name: UploadKindName): Promise<UploadKind> => kinds[name].upload!()
