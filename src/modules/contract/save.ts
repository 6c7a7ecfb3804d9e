import { readTime, today } from '@/common/dates'
import { isSameIdNumber } from '@/common/id-card'
import { text } from '@/common/values'
import {
  classNames,
  sanitizeFamilySigningSelectedServiceNumbers,
  serviceNames,
} from '@/contracts/service-items'
import { contractDoctors, teamWithNumber } from '@/contracts/teams'
import { findArchive } from '@/records/archive'
import { type Edit, joinEdit, type SavedRow, storeRecord } from '@/records/store-record'
import type { StoredRecord } from '@/records/stored'

/** A day alone counts from its beginning in UTC, a time of day where the device is. */
const toTime = (value: unknown) => readTime(value, 'utc') ?? null

/** What follows from the choices, as the server wants it beside them. */
async function complete(form: StoredRecord, isNew: boolean): Promise<StoredRecord> {
  const archive = await findArchive(form.certNumId, undefined, form.residentName)
  const numbers = sanitizeFamilySigningSelectedServiceNumbers(form.serverPackage)
  const names = serviceNames()
  const doctor = contractDoctors().find(({ key }) => key === text(form.contractDocId))
  return {
    ...form,
    validTerm: Number(form.validTerm),
    serverPackage: numbers.join(','),
    serverPackageName: numbers.map((number) => names.get(number) ?? '').join(','),
    residentTypeName: classNames(form.residentType).join(','),
    logeTime: form.logeTime || today(),
    // A new contract begins like the last one, and the resident may have moved since.
    divisionId: text((isNew && archive?.divisionId) || form.divisionId || archive?.divisionId),
    signingTeam: form.signingTeam || (teamWithNumber(form.signingTeamNo)?.teamName ?? ''),
    contractDoc: form.contractDoc || (doctor?.text ?? ''),
  }
}

const columns = (record: StoredRecord) => ({
  itemId: text(record.id),
  residentName: text(record.residentName),
  certNumId: text(record.certNumId),
  contractDocId: text(record.contractDocId),
  divisionId: text(record.divisionId),
  signaTime: toTime(record.signaTime),
  validTermYear: toTime(record.validTermYear),
  residentType: text(record.residentType),
  data: JSON.stringify(record),
})

/** The number that an upload has brought while the page was open doesn't go over to another resident. */
const join = (edit: Edit, stored?: StoredRecord) =>
  stored && isSameIdNumber(stored.certNumId, edit.now.certNumId) ? joinEdit(edit, stored) : edit.now

export async function saveContract({ id, read, shown, now }: Edit): Promise<SavedRow> {
  const isNew = id === undefined
  const edit = { id, read, shown: await complete(shown, isNew), now: await complete(now, isNew) }
  return storeRecord({ table: 'personSign', edit, join, columns })
}
