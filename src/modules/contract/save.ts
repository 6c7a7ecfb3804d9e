import { today } from '@/common/dates'
import { generateLocalRowId } from '@/common/row-id'
import { classNames, serviceNames, splitFamilySigningServiceNumbers } from '@/contracts/service-items'
import { contractDoctors, teamWithNumber } from '@/contracts/teams'
import { addModel, editRow } from '@/database/connection'
import { findArchive } from '@/records/archive'
import type { StoredRecord } from '@/records/stored'

const text = (value: unknown) => String(value ?? '')

/** A day alone counts from its beginning in UTC, a time of day where the device is. */
const toTime = (value: unknown) => {
  const time = Date.parse(text(value))
  return Number.isNaN(time) ? null : time
}

/** What follows from the choices, as the server wants it beside them. */
async function complete(form: StoredRecord): Promise<StoredRecord> {
  const numbers = splitFamilySigningServiceNumbers(form.serverPackage)
  const names = serviceNames()
  const doctor = contractDoctors().find(({ key }) => key === text(form.contractDocId))
  return {
    ...form,
    validTerm: Number(form.validTerm),
    serverPackageName: numbers.map((number) => names.get(number) ?? '').join(','),
    residentTypeName: classNames(form.residentType).join(','),
    logeTime: form.logeTime || today(),
    divisionId: form.divisionId || ((await findArchive(form.certNumId))?.divisionId ?? ''),
    signingTeam: form.signingTeam || (teamWithNumber(form.signingTeamNo)?.teamName ?? ''),
    contractDoc: form.contractDoc || (doctor?.text ?? ''),
  }
}

/** Answers the row's id. */
export async function saveContract(form: StoredRecord, id: number | undefined): Promise<number> {
  const record = await complete(form)
  const row = {
    residentName: text(record.residentName),
    certNumId: text(record.certNumId),
    contractDocId: text(record.contractDocId),
    divisionId: text(record.divisionId),
    signaTime: toTime(record.signaTime),
    validTermYear: toTime(record.validTermYear),
    uploadStatus: '未上传',
    lastTime: Date.now(),
    reason: '',
    residentType: text(record.residentType),
    data: JSON.stringify(record),
  }
  if (id === undefined) {
    const added = generateLocalRowId()
    await addModel('personSign', { id: added, ...row })
    return added
  }
  if (!(await editRow('personSign', id, row))) throw new Error('这份签约记录已不存在，可能已被删除')
  return id
}
