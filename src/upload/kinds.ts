import { type KindsWithLoader, type KindWith, recordKinds } from '@/records/kinds'
import type { UploadKind } from './types'

const kinds: KindsWithLoader<{ upload: () => Promise<UploadKind> }> = recordKinds

/** The kinds of records that go to the server. */
export type UploadKindName = KindWith<{ upload: unknown }>

/** How they do. */
export const loadUploadKind = (name: UploadKindName): Promise<UploadKind> => kinds[name].upload!()
