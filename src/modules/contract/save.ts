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
import type { StoredRecord } from '@/records/stored-record'

/** Parses a day as midnight in UTC, and a time in the device's time zone. */
const toStoredTime = (value: unknown) => parseTime(value, 'utc') ?? null

/** Adds values that the server expects: the resident's grid, and the names for the selected codes. */
async function addDerivedValues(form: StoredRecord, isNew: boolean): Promise<StoredRecord> {
  const archive = await findArchive(form.certNumId, undefined, form.residentName)
  const serviceNumbers = sanitizeFamilySigningSelectedServiceNumbers(form.serverPackage)
  const serviceNames = getServiceNames()
  const doctor = getContractDoctors().find(({ key }) => key === toText(form.contractDocId))
  return {
    ...form,
    validTerm: Number(form.validTerm),
    serverPackage: serviceNumbers.join(','),
    serverPackageName: serviceNumbers.map((number) => serviceNames.get(number) ?? '').join(','),
    residentTypeName: getPopulationClassNames(form.residentType).join(','),
    logeTime: form.logeTime || today(),
    // A new contract can be copied from an earlier one, and the resident may have moved since.
    divisionId: toText((isNew && archive?.divisionId) || form.divisionId || archive?.divisionId),
    signingTeam: form.signingTeam || (findDoctorTeam(form.signingTeamNo)?.teamName ?? ''),
    contractDoc: form.contractDoc || (doctor?.text ?? ''),
  }
}

const toColumns = (record: StoredRecord) => ({
  itemId: toText(record.id),
  residentName: toText(record.residentName),
  certNumId: toText(record.certNumId),
  contractDocId: toText(record.contractDocId),
  divisionId: toText(record.divisionId),
  signaTime: toStoredTime(record.signaTime),
  validTermYear: toStoredTime(record.validTermYear),
  residentType: toText(record.residentType),
  data: JSON.stringify(record),
})

/**
 * Keeps what was added to the row while the page was open, such as the contract number from an upload. Omits it if the
 * contract is now about another resident.
 */
const mergeWithRow = (edit: RecordEdit, stored?: StoredRecord) =>
  stored && isSameIdNumber(stored.certNumId, edit.now.certNumId) ? mergeEdit(edit, stored) : edit.now

export async function saveContract({ id, read, shown, now }: RecordEdit): Promise<SavedRow> {
  const isNew = id === undefined
  const edit = {
    id,
    read,
    shown: await addDerivedValues(shown, isNew),
    now: await addDerivedValues(now, isNew),
  }
  return saveRecord({ table: 'personSign', edit, mergeWithRow, columns: toColumns })
}
