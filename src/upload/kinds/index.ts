/** The records that go to the server. Their names are those of the records' own table. */
import type { RecordKindName } from '@/records/kinds'
import type { UploadKind } from '../types'
import { archive } from './archive'
import { checkup } from './checkup'
import { contract } from './contract'
import { copd, copdActive } from './copd'
import { copdScreening } from './copd-screening'
import { household } from './household'
import { copdArchive, diabetesArchive, hypertensionArchive } from './special-archives'
import { diabetes, general, hypertension } from './visits'

/**
 * `satisfies` checks the names and values here but keeps the exact keys. With a type annotation
 * instead, `keyof` would give every record kind, and each lookup could be undefined.
 */
export const uploadKinds = {
  profile: archive,
  hypertension,
  diabetes,
  general,
  copd,
  copdActive,
  copdScreening,
  hypertensionArchive,
  diabetesArchive,
  copdArchive,
  household,
  contract,
  checkup,
} satisfies Partial<Record<RecordKindName, UploadKind>>

/**
 * Follows the keys above, so a kind added there is included here without a second edit.
 */
export type UploadKindName = keyof typeof uploadKinds
