import { today } from '@/common/dates'
import { isSameIdNumber } from '@/common/id-card'
import { generateLocalRowId } from '@/common/row-id'
import { text } from '@/common/values'
import { classNames, serviceNames, splitFamilySigningServiceNumbers } from '@/contracts/service-items'
import { contractDoctors, teamWithNumber } from '@/contracts/teams'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { findArchive } from '@/records/archive'
import { readRecord, type StoredRecord } from '@/records/stored'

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

const rowOf = (record: StoredRecord) => ({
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
})

/** By these the server knows the contract. An upload may have brought them while the page was open. */
const SERVER_KEYS = ['id', 'no', 'contractorId']

/** Answers the row's id. */
export async function saveContract(form: StoredRecord, id: number | undefined): Promise<number> {
  const record = await complete(form)
  return runInTransaction(async (tx) => {
    if (id === undefined) {
      const added = generateLocalRowId()
      await tx.addModel('personSign', { id: added, ...rowOf(record) })
      return added
    }
    const [row] = await tx.sqlModel<{ data: string }>(
      `SELECT data FROM personSign WHERE id = ? AND ${notDeletedCondition()}`,
      [id],
    )
    if (!row) throw new Error('这份签约记录已不存在，可能已被删除')
    const stored = readRecord(row.data) ?? {}
    // They don't go over to another resident.
    const isSame = isSameIdNumber(stored.certNumId, record.certNumId)
    const given = SERVER_KEYS.filter((key) => isSame && stored[key]).map((key) => [key, stored[key]])
    await tx.editRow('personSign', id, rowOf({ ...record, ...Object.fromEntries(given) }))
    return id
  })
}
