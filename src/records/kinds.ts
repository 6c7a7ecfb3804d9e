/** All kinds of records, in the order of the menus. Each one is defined in its module. */
import { profileKind } from '@/modules/archive/registration'
import { checkupKind } from '@/modules/checkup/registration'
import { constitutionKind } from '@/modules/constitution/registration'
import { contractKind } from '@/modules/contract/registration'
import { copdKind } from '@/modules/copd/registration'
import { copdActiveKind } from '@/modules/copd-active/registration'
import { copdScreeningKind } from '@/modules/copd-screening/registration'
import { diabetesKind } from '@/modules/diabetes/registration'
import { dietaryKind } from '@/modules/dietary/registration'
import { ecgRecordKind, urineTestKind } from '@/modules/exams/registration'
import { generalKind } from '@/modules/general/registration'
import { householdContractKind, householdKind } from '@/modules/household/registration'
import { hypertensionKind } from '@/modules/hypertension/registration'
import {
  copdArchiveKind,
  diabetesArchiveKind,
  hypertensionArchiveKind,
} from '@/modules/special-archives/registration'
import type { RecordKind } from './record-kind'

export { DISEASES, type RecordKind } from './record-kind'

export const recordKinds = {
  profile: profileKind,
  dietary: dietaryKind,
  hypertension: hypertensionKind,
  diabetes: diabetesKind,
  general: generalKind,
  copd: copdKind,
  copdActive: copdActiveKind,
  copdScreening: copdScreeningKind,
  hypertensionArchive: hypertensionArchiveKind,
  diabetesArchive: diabetesArchiveKind,
  copdArchive: copdArchiveKind,
  household: householdKind,
  contract: contractKind,
  checkup: checkupKind,
  constitution: constitutionKind,
  urineTest: urineTestKind,
  ecgRecord: ecgRecordKind,
  householdContract: householdContractKind,
} as const satisfies Record<string, RecordKind>

export type RecordKindName = keyof typeof recordKinds

/** Names of the kinds whose registration matches the type `Part`. */
export type KindNameWith<Part> = {
  [Name in RecordKindName]: (typeof recordKinds)[Name] extends Part ? Name : never
}[RecordKindName]

/** Returns the names of the kinds that have all these properties, in the order of the menus. */
export const getKindNamesWith = <Key extends keyof RecordKind>(...keys: Key[]) =>
  Object.entries<object>(recordKinds).flatMap(([name, kind]) =>
    keys.every((key) => key in kind) ? (name as KindNameWith<Record<Key, unknown>>) : [],
  )

/** `recordKinds` with the types that the loaders in `Part` return. The compiler checks the modules against them. */
export type KindsWithLoader<Part> = Record<RecordKindName, Omit<RecordKind, keyof Part> & Partial<Part>>
