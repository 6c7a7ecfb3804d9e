/** Whatever a server makes of its answers, each record gets there once and nobody gets another's identifier. */
import { beforeEach, expect, it, vi } from 'vitest'
import { isRecord, toRecords } from '@/common/values'
import { setCachedConfig } from '@/config/cache'
import { addModel, editRow, findModel } from '@/database/connection'
import { readExams } from '@/database/exam-entries'
import { softDeleteModel } from '@/database/soft-delete'
import { platform } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import { parseRecord, type StoredRecord } from '@/records/stored'
import type { SampleRecordKind } from '../../sample/records'
import { useSampleServer } from '../../sample/testing'
import { loadUploadKind } from './kinds'
import { installTestDevice } from './testing'
import { uploadRecords } from './upload'

interface Result {
  code: string
  data: StoredRecord
}

const [first, second, stranger] = ['330106195203080016', '33010619610914003X', '330106197011231231']
const day = Date.parse('2026-05-06')

const sample = useSampleServer()
/** What the device hears of the results of an upload. */
let hear: (results: Result[]) => unknown[] | Promise<unknown[]>

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  hear = (results) => results
  await installTestDevice(sample, async (address, answer) => {
    const text = await answer()
    const reply = parseExactJson(text)
    if (!address.includes('/upload/') || !isRecord(reply)) return text
    return JSON.stringify({ ...reply, data: await hear(toRecords<Result>(reply.data)) })
  })
  return () => vi.restoreAllMocks()
})

const onServer = async (kind: SampleRecordKind): Promise<StoredRecord[]> =>
  (await Promise.all([first!, second!].map((certNumId) => sample.records(kind, certNumId)))).flat()

/** Some have several of one resident and day. Each has another height. */
const KINDS = [
  { kind: 'copd', table: 'followUp', residents: [first, second], columns: { type: 4, followupDate: day } },
  {
    kind: 'copdActive',
    table: 'followUp',
    residents: [first, first, second],
    columns: { type: 5, followupDate: day },
  },
  {
    kind: 'copdScreening',
    table: 'followUp',
    residents: [first, first, second],
    columns: { type: 16, followupDate: day },
  },
  {
    kind: 'contract',
    table: 'personSign',
    residents: [first, first, second],
    columns: { signaTime: day, validTermYear: day },
  },
] as const

const withData = (change: (data: StoredRecord, results: Result[]) => StoredRecord) => (results: Result[]) =>
  results.map(({ code, data }) => ({ code, data: change(data, results) }))

it.each<[string, (results: Result[]) => unknown[]]>([
  ['in another order', (results) => results.toReversed()],
  ['for some', (results) => results.slice(1)],
  ['with a gap', (results) => [null, ...results.slice(1)]],
  ['twice', (results) => results.flatMap((result) => [result, result])],
  ['also for a stranger', (results) => [{ code: '0', data: { id: '9', certNumId: stranger } }, ...results]],
  ['with nothing inside', (results) => results.map(() => ({}))],
  ['without names', withData(({ id }) => ({ id }))],
  ['with one identifier for all', withData((data, [result]) => ({ ...data, id: result!.data.id }))],
  [
    'in absurd types',
    withData((data) => ({ ...data, id: {}, versionNo: [1], inputter: {}, copdDrugList: 'x' })),
  ],
])('stands a server that answers %s', async (_how, fault) => {
  for (const { kind, table, residents, columns } of KINDS) {
    const before = (await onServer(kind)).map(({ id }) => id)
    const heights = residents.map((_, i) => String(170 + i))
    const who = { residentName: '王秀英', ...columns, uploadStatus: '未上传' }
    for (const [i, certNumId] of residents.entries()) {
      const form = { certNumId, followupDate: '2026-05-06', height: heights[i] }
      await addModel(table, { ...who, certNumId, data: JSON.stringify(form) })
    }
    const stored = () =>
      findModel<{ id: number; uploadStatus: string; data: string }>(
        table,
        'type' in columns ? `type = ${columns.type}` : 'true',
      )
    const received = async () => (await onServer(kind)).filter(({ id }) => !before.includes(id))

    hear = fault
    await uploadRecords(kind, await stored())
    for (const row of await stored()) {
      const { id, height } = parseRecord(row.data)!
      if (id) expect(await received(), kind).toContainEqual(expect.objectContaining({ id, height }))
    }

    hear = (results) => results
    await uploadRecords(kind, await stored())
    expect((await received()).map(({ height }) => height).sort(), kind).toEqual(heights)
    // The others wait for a synchronisation.
    if ((await loadUploadKind(kind)).ifUnanswered !== 'send-again') continue
    expect(
      (await stored()).every(({ uploadStatus }) => uploadStatus === '已上传'),
      kind,
    ).toBe(true)
  }
})

const heightOf = (height: string) => JSON.stringify({ comCheck: { height } })

/** Two of the first resident, one of the second. */
async function storeCheckups() {
  for (const [i, certNumId] of [first, first, second].entries()) {
    const examDate = `2026-05-0${i + 1} 08:00:00`
    const own = { id: i + 1, certNumId, examDate, comData: heightOf('170') }
    await addModel('pushDatas', { ...own, residentName: '王秀英', barcodeNum: '', statusName: '未上传' })
  }
}
const checkups = () => findModel<{ id: number; statusName: string }>('pushDatas', 'true')

it.each<[string, typeof hear, object[], string]>([
  [
    'numbers them in another order',
    (results) =>
      results.map((one, i) => ({ ...one, data: { ...one.data, barcodeNum: `N${i}` } })).toReversed(),
    [{ barcodeNum: 'N0' }, { barcodeNum: 'N1' }, { barcodeNum: 'N2' }],
    '成功: 3 条,失败: 0 条',
  ],
  [
    'gives two residents one number',
    withData((data) => ({ ...data, barcodeNum: 'N' })),
    [{ barcodeNum: 'N' }, { barcodeNum: 'N' }, { barcodeNum: '' }],
    '成功: 3 条,失败: 0 条',
  ],
  [
    'doesn’t say what became of one',
    ([one, ...others]) => [{ ...one, code: '2' }, ...others],
    [{ statusName: '未上传' }, { statusName: '已上传' }, { statusName: '已上传' }],
    '成功: 2 条,失败: 0 条，1条没有收到结果，仍为“未上传”',
  ],
  [
    'answers after one was edited and another deleted',
    async (results) => {
      await editRow('pushDatas', 1, { comData: heightOf('171'), statusName: '未上传' })
      await softDeleteModel('pushDatas', 'id = 2')
      return withData((data) => ({ ...data, barcodeNum: 'N' }))(results.slice(0, 2))
    },
    [
      { barcodeNum: 'N', statusName: '未上传', comData: heightOf('171') },
      { statusName: '已上传', is_deleted: 1 },
      { statusName: '未上传' },
    ],
    '成功: 2 条,失败: 0 条，1条没有收到结果，仍为“未上传”',
  ],
])('keeps check-ups when the server %s', async (_what, fault, expected, message) => {
  await storeCheckups()
  hear = fault
  expect((await uploadRecords('checkup', await checkups())).message).toBe(message)
  expect(await checkups()).toMatchObject(expected)

  hear = (results) => results
  await uploadRecords('checkup', await checkups())
  expect(await onServer('checkup')).toHaveLength(3)
  expect((await checkups()).every(({ statusName }) => statusName === '已上传')).toBe(true)
})

it('leaves each constitution record its own identifier when the server gives one to all', async () => {
  const answers = { energyScore: 5, healthineseMedicineResultList: '[]' }
  for (const [i, certNumId] of [first, second].entries()) {
    const who = { residentName: '王秀英', certNumId, assesTime: '2026-05-06' }
    await addModel('chineseMedicine', {
      appId: i + 1,
      id: `17000${i}`,
      ...who,
      ...answers,
      statusName: '未上传',
    })
  }
  const stored = () => findModel<{ id: string; appId: number }>('chineseMedicine', 'true')
  const upload = async () =>
    uploadRecords(
      'constitution',
      (await stored()).map(({ appId: id }) => ({ id })),
    )
  hear = withData((data, [result]) => ({ ...data, id: result!.data.id }))
  await upload()
  expect(new Set((await stored()).map(({ id }) => id)).size).toBe(2)
  hear = (results) => results
  await upload()
  expect((await onServer('constitution')).map(({ certNumId }) => certNumId)).toEqual([first, second])
})

it('takes an ECG record for uploaded when the server says so, and holds back only the one whose picture is lost', async () => {
  setCachedConfig('pcWebUrl', sample.url)
  const list = ['A', 'B', 'C'].map((barcodeNum) => ({
    ...{ barcodeNum, certNumId: first, statusName: '未上传', reason: '' },
    newElectrocardiogramList: {
      barcodeNum,
      certNumId: first,
      pictPath: barcodeNum === 'C' ? 'ecg/gone.txt' : '',
    },
  }))
  platform.storage.set('pushDatasEcgs', JSON.stringify(list))
  hear = ([one, ...others]) => [{ ...one, code: '2' }, ...others]
  await uploadRecords('ecgRecord', [{ id: 'A' }, { id: 'B' }, { id: 'C' }])
  expect(readExams('pushDatasEcgs')).toMatchObject([
    { statusName: '未上传' },
    { statusName: '已上传' },
    { statusName: '未上传', reason: '记录的内容已损坏，无法上传' },
  ])
})
