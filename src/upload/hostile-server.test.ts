/**
 * The server returns results that are incomplete, mixed up or wrong. Each record must arrive once, with its own
 * identifier.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { isRecord, toRecords } from '@/common/values'
import { setCachedConfig } from '@/config/cache'
import { addModel, editRow, findModel } from '@/database/connection'
import { readExams } from '@/database/exams'
import { softDeleteModel } from '@/database/soft-delete'
import { platform } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import type { SampleRecordKind } from '../../sample/records'
import { useSampleServer } from '../../sample/testing'
import { loadUploadKind } from './kinds'
import { installTestDevice } from './testing'
import { uploadRecords } from './upload'

interface UploadResult {
  code: string
  data: StoredRecord
}

const [firstIdNumber, secondIdNumber, strangerIdNumber] = [
  '330106195203080016',
  '33010619610914003X',
  '330106197011231231',
]
const visitTime = Date.parse('2026-05-06')

const sample = useSampleServer()
/** Changes the results of an upload before the device receives them. */
let changeResults: (results: UploadResult[]) => unknown[] | Promise<unknown[]>

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  // All tests share this variable, so a fault set by one must not reach the next.
  changeResults = (results) => results
  await installTestDevice(sample, async (address, getReplyText) => {
    // Once the text is there, the server has dealt with the request. A fault therefore changes
    // only what the device learns, not what the server stored.
    const text = await getReplyText()
    const reply = parseExactJson(text)
    if (!address.includes('/upload/') || !isRecord(reply)) return text
    return JSON.stringify({ ...reply, data: await changeResults(toRecords<UploadResult>(reply.data)) })
  })
  return () => vi.restoreAllMocks()
})

/**
 * Keeps the order of the residents, first before second, which the constitution test relies on.
 */
const getServerRecords = async (kind: SampleRecordKind): Promise<StoredRecord[]> =>
  (
    await Promise.all([firstIdNumber!, secondIdNumber!].map((certNumId) => sample.records(kind, certNumId)))
  ).flat()

/** Some kinds have several records of one resident and day. Only their heights differ. */
const KIND_CASES = [
  {
    kind: 'copd',
    table: 'followUp',
    residents: [firstIdNumber, secondIdNumber],
    columns: { type: 4, followupDate: visitTime },
  },
  {
    kind: 'copdActive',
    table: 'followUp',
    residents: [firstIdNumber, firstIdNumber, secondIdNumber],
    columns: { type: 5, followupDate: visitTime },
  },
  {
    kind: 'copdScreening',
    table: 'followUp',
    residents: [firstIdNumber, firstIdNumber, secondIdNumber],
    columns: { type: 16, followupDate: visitTime },
  },
  {
    kind: 'contract',
    table: 'personSign',
    residents: [firstIdNumber, firstIdNumber, secondIdNumber],
    columns: { signaTime: visitTime, validTermYear: visitTime },
  },
] as const

/**
 * Keeps each code and replaces the data. `toData` also gets the whole list, so that a fault can
 * copy from the first result.
 */
const changeData =
  (toData: (data: StoredRecord, results: UploadResult[]) => StoredRecord) => (results: UploadResult[]) =>
    results.map(({ code, data }) => ({ code, data: toData(data, results) }))

// A case is a title and a fault. The fault spoils only the first upload of each kind in
// KIND_CASES; the second upload gets its reply unchanged.
it.each<[string, (results: UploadResult[]) => unknown[]]>([
  ['in another order', (results) => results.toReversed()],
  ['for some records only', (results) => results.slice(1)],
  ['with a gap', (results) => [null, ...results.slice(1)]],
  ['twice', (results) => results.flatMap((result) => [result, result])],
  [
    'for an unknown resident, too',
    (results) => [{ code: '0', data: { id: '9', certNumId: strangerIdNumber } }, ...results],
  ],
  ['without content', (results) => results.map(() => ({}))],
  ['with nothing but identifiers', changeData(({ id }) => ({ id }))],
  ['with the same identifier for all', changeData((data, [result]) => ({ ...data, id: result!.data.id }))],
  [
    'with wrong types',
    changeData((data) => ({ ...data, id: {}, versionNo: [1], inputter: {}, copdDrugList: 'x' })),
  ],
])('uploads each record once when the server returns results %s', async (_how, toFaultyResults) => {
  for (const { kind, table, residents, columns } of KIND_CASES) {
    // The sample server may hold records of these residents already, so only ids that are new
    // count below.
    const idsBefore = (await getServerRecords(kind)).map(({ id }) => id)
    // Three residents give 170, 171 and 172, so a height names one record even where resident and
    // day are the same.
    const heights = residents.map((_, i) => String(170 + i))
    const commonColumns = { residentName: '王秀英', ...columns, uploadStatus: '未上传' }
    for (const [i, certNumId] of residents.entries()) {
      const form = { certNumId, followupDate: '2026-05-06', height: heights[i] }
      await addModel(table, { ...commonColumns, certNumId, data: JSON.stringify(form) })
    }
    // Three of the kinds share `followUp` and are told apart by `type`; `personSign` is read
    // whole.
    const readRows = () =>
      findModel<{ id: number; uploadStatus: string; data: string }>(
        table,
        'type' in columns ? `type = ${columns.type}` : 'true',
      )
    const getNewServerRecords = async () =>
      (await getServerRecords(kind)).filter(({ id }) => !idsBefore.includes(id))

    changeResults = toFaultyResults
    await uploadRecords(kind, await readRows())
    for (const row of await readRows()) {
      // A row may still lack an id. If it has one, the server must hold the same height under it:
      // with two ids swapped, the row of 170 would point to the record of 171.
      const { id, height } = parseRecord(row.data)!
      if (id)
        expect(await getNewServerRecords(), kind).toContainEqual(expect.objectContaining({ id, height }))
    }

    changeResults = (results) => results
    // Hands over all rows again, even those already marked as uploaded. A record stored twice
    // would show in the heights as 170, 170, 171.
    await uploadRecords(kind, await readRows())
    expect((await getNewServerRecords()).map(({ height }) => height).sort(), kind).toEqual(heights)
    // Records of other kinds have to wait for a synchronisation.
    if ((await loadUploadKind(kind)).ifUnanswered !== 'send-again') continue
    // For these kinds the second upload sends again what had no result, so one correct reply must
    // settle every row.
    expect(
      (await readRows()).every(({ uploadStatus }) => uploadStatus === '已上传'),
      kind,
    ).toBe(true)
  }
})

const createComData = (height: string) => JSON.stringify({ comCheck: { height } })

/** Saves two check-ups of the first resident and one of the second. */
async function saveCheckups() {
  for (const [i, certNumId] of [firstIdNumber, firstIdNumber, secondIdNumber].entries()) {
    // Ids 1 to 3 get the days 1 to 3. The ids are fixed because one case edits row 1 and deletes
    // row 2.
    const examDate = `2026-05-0${i + 1} 08:00:00`
    const columns = { id: i + 1, certNumId, examDate, comData: createComData('170') }
    await addModel('pushDatas', { ...columns, residentName: '王秀英', barcodeNum: '', statusName: '未上传' })
  }
}
/**
 * Softly deleted rows are returned too: one case expects `is_deleted: 1`.
 */
const readCheckups = () => findModel<{ id: number; statusName: string }>('pushDatas', 'true')

// A case holds the fault, the expected rows in the order of their ids, and the message. Where two
// residents are given the same number, the first one's check-ups take it and the other's stays
// empty, though all three count as successes.
it.each<[string, typeof changeResults, object[], string]>([
  [
    'returns the exam numbers in another order',
    (results) =>
      results.map((one, i) => ({ ...one, data: { ...one.data, barcodeNum: `N${i}` } })).toReversed(),
    [{ barcodeNum: 'N0' }, { barcodeNum: 'N1' }, { barcodeNum: 'N2' }],
    '成功: 3 条,失败: 0 条',
  ],
  [
    'gives all residents the same exam number',
    changeData((data) => ({ ...data, barcodeNum: 'N' })),
    [{ barcodeNum: 'N' }, { barcodeNum: 'N' }, { barcodeNum: '' }],
    '成功: 3 条,失败: 0 条',
  ],
  [
    'returns one result with an unknown code',
    ([one, ...others]) => [{ ...one, code: '2' }, ...others],
    [{ statusName: '未上传' }, { statusName: '已上传' }, { statusName: '已上传' }],
    '成功: 2 条,失败: 0 条，1条没有收到结果，仍为“未上传”',
  ],
  [
    'replies after the doctor has edited one and deleted another',
    async (results) => {
      // Runs after the server took the check-ups and before the device sees the results. The
      // edited row may take its number, but must keep height 171 and “未上传”, or the change would
      // not be sent later.
      await editRow('pushDatas', 1, { comData: createComData('171'), statusName: '未上传' })
      await softDeleteModel('pushDatas', 'id = 2')
      // Passes on two of three results, hence 2 successes and 1 without a result.
      return changeData((data) => ({ ...data, barcodeNum: 'N' }))(results.slice(0, 2))
    },
    [
      { barcodeNum: 'N', statusName: '未上传', comData: createComData('171') },
      { statusName: '已上传', is_deleted: 1 },
      { statusName: '未上传' },
    ],
    '成功: 2 条,失败: 0 条，1条没有收到结果，仍为“未上传”',
  ],
])('uploads each check-up once when the server %s', async (_what, toFaultyResults, expected, message) => {
  await saveCheckups()
  changeResults = toFaultyResults
  expect((await uploadRecords('checkup', await readCheckups())).message).toBe(message)
  expect(await readCheckups()).toMatchObject(expected)

  changeResults = (results) => results
  await uploadRecords('checkup', await readCheckups())
  // All three had reached the server the first time, so sending again must not add a fourth.
  expect(await getServerRecords('checkup')).toHaveLength(3)
  expect((await readCheckups()).every(({ statusName }) => statusName === '已上传')).toBe(true)
})

it('keeps the identifiers of constitution records apart when the server returns the same one for all', async () => {
  const scores = { energyScore: 5, healthineseMedicineResultList: '[]' }
  for (const [i, certNumId] of [firstIdNumber, secondIdNumber].entries()) {
    const columns = { residentName: '王秀英', certNumId, assesTime: '2026-05-06' }
    await addModel('chineseMedicine', {
      appId: i + 1,
      id: `17000${i}`,
      ...columns,
      ...scores,
      statusName: '未上传',
    })
  }
  const readRows = () => findModel<{ id: string; appId: number }>('chineseMedicine', 'true')
  // The rows are addressed by `appId`; their `id` column holds the record's identifier, which an
  // upload may replace and which therefore can't serve to find the row.
  const upload = async () =>
    uploadRecords(
      'constitution',
      (await readRows()).map(({ appId: id }) => ({ id })),
    )
  changeResults = changeData((data, [result]) => ({ ...data, id: result!.data.id }))
  await upload()
  // Both rows were offered the identifier of the first result; if both took it, the set would
  // shrink to 1.
  expect(new Set((await readRows()).map(({ id }) => id)).size).toBe(2)
  changeResults = (results) => results
  await upload()
  expect((await getServerRecords('constitution')).map(({ certNumId }) => certNumId)).toEqual([
    firstIdNumber,
    secondIdNumber,
  ])
})

it('marks only accepted ECG records as uploaded, and holds back one whose picture is missing', async () => {
  setCachedConfig('pcWebUrl', sample.url)
  // ECG records lie in the device's storage rather than in a table, and `barcodeNum` serves as
  // their id. Only C names a picture.
  const entries = ['A', 'B', 'C'].map((barcodeNum) => ({
    ...{ barcodeNum, certNumId: firstIdNumber, statusName: '未上传', reason: '' },
    newElectrocardiogramList: {
      barcodeNum,
      certNumId: firstIdNumber,
      pictPath: barcodeNum === 'C' ? 'ecg/gone.txt' : '',
    },
  }))
  platform.storage.set('pushDatasEcgs', JSON.stringify(entries))
  // C is held back before sending, so the results are those of A and B, and the unknown code hits
  // A.
  changeResults = ([one, ...others]) => [{ ...one, code: '2' }, ...others]
  await uploadRecords('ecgRecord', [{ id: 'A' }, { id: 'B' }, { id: 'C' }])
  // A simply goes on waiting, as an unknown code is neither success nor refusal. C waits too, but
  // with a reason that the doctor can read.
  expect(readExams('pushDatasEcgs')).toMatchObject([
    { statusName: '未上传' },
    { statusName: '已上传' },
    { statusName: '未上传', reason: '记录的内容已损坏，无法上传' },
  ])
})
