import { type KindsWithLoader, type KindWith, recordKinds } from '@/records/kinds'
import type { UploadKind } from './types'

const kindsWithUpload: KindsWithLoader<{ upload: () => Promise<UploadKind> }> = recordKinds

export type UploadKindName = KindWith<{ upload: unknown }>

export const loadUploadKind = (name: UploadKindName): Promise<UploadKind> => kindsWithUpload[name].upload!()
