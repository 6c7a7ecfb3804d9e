import { parseTime, today } from '@/common/dates'
import { isSameIdNumber } from '@/common/id-card'
import { toText } from '@/common/values'
import {
  getPopulationClassNames,
  getServiceNames,
  sanitizeFamilySigningSelectedServiceNumbers,
} from '@/contracts/service-items'
import { findDoctorTeam, getContractDoctors } from '@/contracts/teams'
import { findArchive } from '@/records/archive'
import { mergeEdit, type RecordEdit, type SavedRow, saveRecord } from '@/records/store-record'
import type { StoredRecord } from '@/records/stored'

/** A day alone counts from its beginning in UTC, a time of day where the device is. */
const toTime = (value: unknown) => parseTime(value, 'utc') ?? null

/** What follows from the choices, as the server wants it beside them. */
async function complete(form: StoredRecord, isNew: boolean): Promise<StoredRecord> {
  const archive = await findArchive(form.certNumId, undefined, form.residentName)
  const numbers = sanitizeFamilySigningSelectedServiceNumbers(form.serverPackage)
  const names = getServiceNames()
  const doctor = getContractDoctors().find(({ key }) => key === toText(form.contractDocId))
  return {
    ...form,
    validTerm: Number(form.validTerm),
    serverPackage: numbers.join(','),
    serverPackageName: numbers.map((number) => names.get(number) ?? '').join(','),
    residentTypeName: getPopulationClassNames(form.residentType).join(','),
    logeTime: form.logeTime || today(),
    // A new contract begins like the last one, and the resident may have moved since.
    divisionId: toText((isNew && archive?.divisionId) || form.divisionId || archive?.divisionId),
    signingTeam: form.signingTeam || (findDoctorTeam(form.signingTeamNo)?.teamName ?? ''),
    contractDoc: form.contractDoc || (doctor?.text ?? ''),
  }
}

const columns = (record: StoredRecord) => ({
  itemId: toText(record.id),
  residentName: toText(record.residentName),
  certNumId: toText(record.certNumId),
  contractDocId: toText(record.contractDocId),
  divisionId: toText(record.divisionId),
  signaTime: toTime(record.signaTime),
  validTermYear: toTime(record.validTermYear),
  residentType: toText(record.residentType),
  data: JSON.stringify(record),
})

/** The number that an upload has brought while the page was open doesn't go over to another resident. */
const join = (edit: RecordEdit, stored?: StoredRecord) =>
  stored && isSameIdNumber(stored.certNumId, edit.now.certNumId) ? mergeEdit(edit, stored) : edit.now

export async function saveContract({ id, read, shown, now }: RecordEdit): Promise<SavedRow> {
  const isNew = id === undefined
  const edit = { id, read, shown: await complete(shown, isNew), now: await complete(now, isNew) }
  return saveRecord({ table: 'personSign', edit, mergeWithRow: join, columns })
}
