/** All kinds of records, in the order of the menus. Each one is defined in its module. */
import { profile } from '@/modules/archive/registration'
import { checkup } from '@/modules/checkup/registration'
import { constitution } from '@/modules/constitution/registration'
import { contract } from '@/modules/contract/registration'
import { copd } from '@/modules/copd/registration'
import { copdActive } from '@/modules/copd-active/registration'
import { copdScreening } from '@/modules/copd-screening/registration'
import { diabetes } from '@/modules/diabetes/registration'
import { dietary } from '@/modules/dietary/registration'
import { ecgRecord, urineTest } from '@/modules/exams/registration'
import { general } from '@/modules/general/registration'
import { household, householdContract } from '@/modules/household/registration'
import { hypertension } from '@/modules/hypertension/registration'
import { copdArchive, diabetesArchive, hypertensionArchive } from '@/modules/special-archives/registration'
import type { RecordKind } from './record-kind'

export { DISEASES, type RecordKind } from './record-kind'

export const recordKinds = {
  profile,
  dietary,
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
  constitution,
  urineTest,
  ecgRecord,
  householdContract,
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
