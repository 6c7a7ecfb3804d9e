import { createHash } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { validIdCard } from '@/common/id-card'
import { createHouseholds } from './data/people'
import { fromJson } from './exact-json'
import { type SampleServer, startSampleServer } from './main'
import type { JsonRecord } from './values'

let sample: SampleServer
beforeAll(async () => {
  sample = await startSampleServer({ port: 0 })
})
afterAll(() => sample.close())
beforeEach(() => control([{ reset: true }, { tidy: true }]))

const control = (rules: unknown) =>
  fetch(`${sample.url}/__control`, { method: 'POST', body: JSON.stringify(rules) })

const digest = () => createHash('md5').update(sample.password).digest('hex')

/** The reply's text, as devices get it. */
async function post(path: string, body: JsonRecord = {}, root = 'korvel-sys'): Promise<string> {
  const key = path.startsWith('upload/') ? 'pwd' : 'password'
  const reply = await fetch(`${sample.url}/${root}/${path}`, {
    method: 'POST',
    body: JSON.stringify({ account: sample.account, [key]: digest(), ...body }),
  })
  return reply.text()
}

interface Envelope<Data> {
  code: number
  msg: string
  data: Data
}
const call = async <Data>(path: string, body?: JsonRecord, root?: string) =>
  fromJson(await post(path, body, root)) as Envelope<Data>

interface Result {
  code: string
  failMsg: string
  data: JsonRecord
}
const FOLLOW_UPS = 'app/down/sys/followUpData'
const UPLOAD = 'upload/follow/appUploadHyptensFollowUp'

async function visits(): Promise<JsonRecord[]> {
  const all: JsonRecord[] = []
  for (let current = 1; ; current++) {
    const { data } = await call<{ hyptensFollowUp: JsonRecord[]; pages: number }>(FOLLOW_UPS, {
      current,
      size: 100,
    })
    all.push(...data.hyptensFollowUp)
    if (current >= data.pages) return all
  }
}

it('makes up residents with ID numbers of their own that devices accept', () => {
  const people = createHouseholds(5000).flatMap(({ members }) => members)
  expect(people.filter(({ certNumId }) => !validIdCard(certNumId))).toEqual([])
  expect(new Set(people.map(({ certNumId }) => certNumId)).size).toBe(people.length)
})

it('lets nobody in without the right password', async () => {
  expect(await call('app/down/user/list', { password: 'x' })).toMatchObject({ code: 401, data: null })
  expect(await call(UPLOAD, { pwd: undefined, password: digest() })).toMatchObject({ code: 401 })
})

it('sends records page by page, their identifiers as bare numbers of 19 digits', async () => {
  expect(await post(FOLLOW_UPS, { current: 1, size: 100 })).toMatch(/"id":\d{19}[,}]/)
  const all = await visits()
  expect(all.length).toBeGreaterThan(200)
  expect(new Set(all.map(({ id }) => id)).size).toBe(all.length)
})

it('keeps what is uploaded: known records under their identifier, others under a new one', async () => {
  const before = await visits()
  const [known] = before
  const changed = { ...known, rate: '99' }
  const added = { ...known, id: '', followupDate: '2020-02-03', rate: '98' }
  const { data: results } = await call<Result[]>(UPLOAD, { followUpList: [changed, added] })

  expect(results.map(({ code }) => code)).toEqual(['0', '0'])
  expect(results[0]?.data.id).toBe(known?.id)
  const after = await visits()
  expect(after).toHaveLength(before.length + 1)
  expect(after.find(({ id }) => id === known?.id)).toMatchObject({ rate: '99', versionNo: 2 })
  expect(after.find(({ id }) => id === results[1]?.data.id)).toMatchObject({ rate: '98' })
})

it('keeps a drug until it is reported as removed', async () => {
  const list = 'hyptensFollowUpCurdrugstatList'
  const known = (await visits()).find((visit) => (visit[list] as JsonRecord[]).length === 2)!
  const [first, second] = known[list] as [JsonRecord, JsonRecord]
  const drugsAfter = async (form: JsonRecord) => {
    const { data: results } = await call<Result[]>(UPLOAD, { followUpList: [{ ...known, ...form }] })
    return results[0]?.data[list]
  }
  expect(await drugsAfter({ [list]: [second] })).toEqual([second, first])
  const removeMedicineRecordIds = `${first.medicineId},`
  expect(await drugsAfter({ [list]: [second], removeMedicineRecordIds })).toEqual([second])
})

it('refuses single records and gives results in another order on request', async () => {
  const [first, ...others] = await visits()
  const second = others.find(({ certNumId }) => certNumId !== first?.certNumId)
  await control([
    { path: UPLOAD, answer: 'shuffle' },
    { path: UPLOAD, answer: 'refuse', certNumId: first?.certNumId, msg: '已终止管理' },
  ])
  const { data: results } = await call<Result[]>(UPLOAD, { followUpList: [first, second] })
  expect(results.map(({ code, failMsg, data }) => [code, failMsg, data.certNumId])).toEqual([
    ['0', '', second?.certNumId],
    ['1', '已终止管理', first?.certNumId],
  ])
})

it.each([
  [{ answer: 'refuse', msg: '系统繁忙' }, '"msg":"系统繁忙"'],
  [{ answer: 'rubbish' }, '<html>'],
  [{ answer: 'reply', body: { code: 200 } }, '{"code":200}'],
  [{ answer: 'drop' }, 'no reply'],
  [{ answer: 'late', ms: 1 }, '"code":200'],
])('fails as told, as often as told: %j', async (rule, expected) => {
  const page = (current: number) => post(FOLLOW_UPS, { current, size: 100 }).catch(() => 'no reply')
  await control({ ...rule, path: FOLLOW_UPS, page: 2, times: 1 })
  expect(await page(1)).toContain('hyptensFollowUp')
  expect(await page(2)).toContain(expected)
  expect(await page(2)).toContain('hyptensFollowUp')
})

it('has taken an upload whose reply got lost', async () => {
  const before = await visits()
  await control({ path: UPLOAD, answer: 'lose' })
  await expect(post(UPLOAD, { followUpList: [{ ...before[0], id: '' }] })).rejects.toThrow()
  expect(await visits()).toHaveLength(before.length + 1)
})

const PAGE = { current: 1, size: 1000 }
const FAMILIES = 'app/down/sys/famContractFormData'

it.each<[string, string, JsonRecord, string?]>([
  ['another root', UPLOAD, { followUpList: [] }, 'korvel-pc'],
  ['a path that nobody knows', 'upload/follow/appUploadFollowUp', { followUpList: [] }],
  ['another name of the list', UPLOAD, { dataList: [] }],
  ['no device', 'upload/contract/appUploadFamform', { familyList: [] }],
  ['no page', FAMILIES, { size: 100 }],
  ['no page size', FAMILIES, { current: 1 }],
  ['no machine', 'tj/fetchBodyCheck', { phyExamDateGe: '2026-01-01', phyExamDateLe: '2026-01-05' }],
])('refuses a request with %s', async (_case, path, body, root) => {
  expect(await call(path, body, root)).toMatchObject({
    code: expect.toSatisfy((code) => code >= 400),
    data: null,
  })
})

const certNumId = '330106195203080016'
const resident = { certNumId, residentName: '沈月娥' }
const signed = {
  ...resident,
  id: '',
  signaTime: Date.UTC(2026, 2, 5, 7),
  validTermYear: Date.UTC(2027, 2, 5),
  accountDoctor: 'demo',
}
const household = { headResidentName: '沈月娥', headCertNum: certNumId, familyMemberList: [resident], id: 7 }

interface Upload {
  path: string
  list: string
  record: JsonRecord
  /** Where the next download brings it, and what of it. */
  from: string
  back: JsonRecord
  /** What the server takes exception to. */
  wrong: JsonRecord
}

it.each<Upload>([
  {
    path: 'checklst/uploadBaseInfo',
    list: 'basicInfoList',
    record: resident,
    from: 'app/down/sys/baseInfoData',
    back: { ...resident, infoNum: expect.stringMatching(/./) },
    wrong: { residentName: '' },
  },
  {
    path: 'contract/appUploadFamform',
    list: 'familyList',
    record: household,
    from: FAMILIES,
    back: { headCertNum: certNumId, familyMemberList: [resident], houseNum: expect.stringMatching(/./) },
    wrong: { familyMemberList: '沈月娥@02' },
  },
  {
    path: 'contract/appUploadPerform',
    list: 'perContractFormList',
    record: signed,
    from: 'app/down/sys/perContractFormData',
    back: { certNumId, signaTime: '2026-03-05 15:00:00', validTermYear: '2027-03-05' },
    wrong: { signaTime: '2026-03-05' },
  },
  {
    path: 'follow/appUploadCommonFollowUp',
    list: 'dataList',
    record: { idcard: certNumId, followupDate: '2026-03-05', smokingStatus: '1' },
    from: 'app/down/sys/commonFollowUpData',
    back: { certNumId, followupDate: '2026-03-05', smoke: '1' },
    wrong: { followupDate: 1772668800000 },
  },
])('takes what comes to $path once, and gives it back', async ({ path, list, record, from, back, wrong }) => {
  const send = async (item: JsonRecord) => {
    const { data } = await call<Result[]>(`upload/${path}`, { [list]: [item], deviceId: '' })
    return data[0]
  }
  const isOurs = (one: JsonRecord) => [one.certNumId, one.headCertNum].includes(certNumId)
  const stored = async () => {
    const { data } = await call<JsonRecord[] | Record<string, JsonRecord[]>>(from, PAGE)
    return [data, ...Object.values(data)].find(Array.isArray)?.filter(isOurs)
  }
  expect(await send({ ...record, ...wrong })).toMatchObject({
    code: '1',
    failMsg: expect.stringMatching(/格式|为空/),
  })
  expect(await stored()).toEqual([])

  const first = await send(record)
  expect(first).toMatchObject({ code: '0', data: { id: expect.stringMatching(/^\d{19}$/) } })
  await send({ ...record, id: first?.data.id, itemId: first?.data.id })
  expect(await stored()).toEqual([expect.objectContaining({ ...back, id: first?.data.id })])
})

it('gives a new contract a number of its own on the day of one that was terminated, and no second one', async () => {
  const send = async (...contractFormList: JsonRecord[]) => {
    const familyList = [{ ...household, contractFormList }]
    const { data } = await call<Result[]>('upload/contract/appUploadFamform', { familyList, deviceId: '' })
    return (data[0]!.data.contractFormList as JsonRecord[]).map(({ no }) => no)
  }
  const signed = { signaTime: '2026-03-05 00:00:00' }
  const [no] = await send(signed)
  const numbers = await send(signed, { ...signed, no })
  expect(new Set(numbers).size).toBe(2)
  expect(await send(signed, { ...signed, no })).toEqual(numbers)
})

it('holds on request what makes servers difficult', async () => {
  await control({ path: FOLLOW_UPS, answer: 'no-grid', times: 1 })
  expect((await visits()).filter((visit) => !visit.divisionId)).toHaveLength(10)
  const families = async (current = 1) =>
    (await call<(JsonRecord | null)[]>(FAMILIES, { current, size: 50 })).data
  const usual = await families()
  const upload = 'upload/contract/appUploadFamform'
  await control({ path: upload, answer: 'fewer', times: 1 })
  const { data: results } = await call<Result[]>(upload, { familyList: [household], deviceId: '' })
  expect(results).toMatchObject([{ code: '0', data: { familyMemberList: [] } }])

  await control({ path: FAMILIES, answer: 'null', times: 1 })
  expect(await families()).toEqual([usual[0], null, ...usual.slice(1)])
  await control({ path: FAMILIES, answer: 'repeat', times: 1 })
  expect(await families(9)).toEqual(usual)

  await control({ path: '', answer: 'twins' })
  const { data: all } = await call<JsonRecord[]>(FAMILIES, PAGE)
  expect(new Set(all.map(({ headCertNum }) => headCertNum)).size).toBeLessThan(all.length)
  const { data: contracts } = await call<{ pcfList: JsonRecord[] }>('app/down/sys/perContractFormData', PAGE)
  const days = contracts.pcfList.map((one) => `${one.certNumId} ${String(one.signaTime).slice(0, 10)}`)
  expect(new Set(days).size).toBeLessThan(days.length)
})
