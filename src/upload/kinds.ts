/*
 * Looks up a record kind by name and loads its upload settings on demand, through the loader in
 * `recordKinds`.
 */
import { type KindNameWith, type KindsWithLoader, recordKinds } from '@/records/kinds'
import type { UploadKind } from './types'

const kindsWithUpload: KindsWithLoader<{ upload: () => Promise<UploadKind> }> = recordKinds

export type UploadKindName = KindNameWith<{ upload: unknown }>

export const loadUploadKind = (name: UploadKindName): Promise<UploadKind> => kindsWithUpload[name].upload!()
