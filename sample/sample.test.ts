/*
 * Checks the sample server from the outside, by sending it HTTP requests as a device would. The
 * tests share one server, which starts on a free port before the first test and goes back to its
 * original records before each one. `post` adds the login to a request and returns the raw text,
 * and `callServer` parses that text into an envelope. Faults are switched on through `sendControl`
 * and last until they are used up or the next reset. Most tests upload something and then download
 * it again to see what was stored.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { validIdCard } from '@/common/id-card'
import { createHouseholds } from './data/residents'
import { fromJson } from './exact-json'
import { type SampleServer, startSampleServer } from './main'
import type { JsonRecord } from './values'

let sample: SampleServer
beforeAll(async () => {
  sample = await startSampleServer({ port: 0 })
})
afterAll(() => sample.close())
// The order matters: the reset brings back the original records along with the default fault
// rules, and the second entry then removes those rules. The other way round, the default faults
// would disturb the tests.
beforeEach(() => sendControl([{ reset: true }, { tidy: true }]))

const sendControl = (rules: unknown) =>
  fetch(`${sample.url}/__control`, { method: 'POST', body: JSON.stringify(rules) })

const getPasswordDigest = () => createHash('md5').update(sample.password).digest('hex')

/** Returns the reply's text. */
async function post(path: string, body: JsonRecord = {}, root = 'korvel-sys'): Promise<string> {
  // `answerRequest` reads the password from `pwd` for uploads and from `password` for other paths.
  const key = path.startsWith('upload/') ? 'pwd' : 'password'
  // `body` is spread last, so that a test can replace the login. A value of undefined removes a
  // key, because JSON.stringify leaves it out.
  const reply = await fetch(`${sample.url}/${root}/${path}`, {
    method: 'POST',
    body: JSON.stringify({ account: sample.account, [key]: getPasswordDigest(), ...body }),
  })
  return reply.text()
}

interface Envelope<Data> {
  code: number
  msg: string
  data: Data
}
/**
 * Identifiers have 19 digits, more than a JavaScript number holds exactly (about 16), so
 * `reply.json()` would round them. `fromJson` keeps them as strings. The type of the data is only
 * asserted, not checked.
 */
const callServer = async <Data>(path: string, body?: JsonRecord, root?: string) =>
  fromJson(await post(path, body, root)) as Envelope<Data>

/**
 * The outcome for one uploaded record: code "0" if it was stored, "1" if it was refused, with the
 * reason in `failMsg`.
 */
interface Result {
  code: string
  failMsg: string
  data: JsonRecord
}
const FOLLOW_UPS_PATH = 'app/down/sys/followUpData'
const VISIT_UPLOAD_PATH = 'upload/follow/appUploadHyptensFollowUp'

async function fetchVisits(): Promise<JsonRecord[]> {
  const visits: JsonRecord[] = []
  // Pages are requested one after another, starting at 1, so a fault with `times: 1` hits only the
  // first page. At least one request is sent, even if there are no pages.
  for (let current = 1; ; current++) {
    const { data } = await callServer<{ hyptensFollowUp: JsonRecord[]; pages: number }>(FOLLOW_UPS_PATH, {
      current,
      size: 100,
    })
    visits.push(...data.hyptensFollowUp)
    if (current >= data.pages) return visits
  }
}

it('creates residents with unique and valid ID numbers', () => {
  const residents = createHouseholds(5000).flatMap(({ members }) => members)
  // Comparing with an empty list makes a failure show the invalid residents.
  expect(residents.filter(({ certNumId }) => !validIdCard(certNumId))).toEqual([])
  expect(new Set(residents.map(({ certNumId }) => certNumId)).size).toBe(residents.length)
})

it('rejects a wrong password', async () => {
  expect(await callServer('app/down/user/list', { password: 'x' })).toMatchObject({ code: 401, data: null })
  // The digest is correct here but has the key used for downloads, so an upload must still be
  // rejected.
  expect(
    await callServer(VISIT_UPLOAD_PATH, { pwd: undefined, password: getPasswordDigest() }),
  ).toMatchObject({
    code: 401,
  })
})

it('sends records in pages, and their identifiers as 19-digit numbers', async () => {
  // This checks the raw text, because parsing would hide whether the identifier was sent as a
  // number or in quotes.
  expect(await post(FOLLOW_UPS_PATH, { current: 1, size: 100 })).toMatch(/"id":\d{19}[,}]/)
  const visits = await fetchVisits()
  // More than 200 visits fill at least three pages of 100, so a page that overlapped another would
  // show up as a repeated identifier below.
  expect(visits.length).toBeGreaterThan(200)
  expect(new Set(visits.map(({ id }) => id)).size).toBe(visits.length)
})

it('updates a record with a known identifier, and assigns an identifier to a new one', async () => {
  const visitsBefore = await fetchVisits()
  const [storedVisit] = visitsBefore
  const changedVisit = { ...storedVisit, rate: '99' }
  // Without an identifier, a hypertension visit is always stored as a new one, since its upload
  // definition has no `knownBy`.
  const newVisit = { ...storedVisit, id: '', followupDate: '2020-02-03', rate: '98' }
  const { data: results } = await callServer<Result[]>(VISIT_UPLOAD_PATH, {
    followUpList: [changedVisit, newVisit],
  })

  expect(results.map(({ code }) => code)).toEqual(['0', '0'])
  expect(results[0]?.data.id).toBe(storedVisit?.id)
  const visitsAfter = await fetchVisits()
  expect(visitsAfter).toHaveLength(visitsBefore.length + 1)
  // Each upload raises the stored version by one, here from 1 to 2.
  expect(visitsAfter.find(({ id }) => id === storedVisit?.id)).toMatchObject({ rate: '99', versionNo: 2 })
  expect(visitsAfter.find(({ id }) => id === results[1]?.data.id)).toMatchObject({ rate: '98' })
})

it('keeps a drug until the device reports it as removed', async () => {
  const drugListKey = 'hyptensFollowUpCurdrugstatList'
  const storedVisit = (await fetchVisits()).find(
    (visit) => (visit[drugListKey] as JsonRecord[]).length === 2,
  )!
  const [firstDrug, secondDrug] = storedVisit[drugListKey] as [JsonRecord, JsonRecord]
  // Each upload starts from the visit as first downloaded, so its identifier stays the same and
  // the server merges the drugs with those it has stored.
  const uploadAndGetDrugs = async (form: JsonRecord) => {
    const { data: results } = await callServer<Result[]>(VISIT_UPLOAD_PATH, {
      followUpList: [{ ...storedVisit, ...form }],
    })
    return results[0]?.data[drugListKey]
  }
  // The drug missing from the upload is kept, and comes after the ones that were sent.
  expect(await uploadAndGetDrugs({ [drugListKey]: [secondDrug] })).toEqual([secondDrug, firstDrug])
  // The identifiers end with a comma, as in a list with one entry. Splitting it also gives an
  // empty string, which must not affect the other drugs.
  const removeMedicineRecordIds = `${firstDrug.medicineId},`
  expect(await uploadAndGetDrugs({ [drugListKey]: [secondDrug], removeMedicineRecordIds })).toEqual([
    secondDrug,
  ])
})

it('simulates refused records and shuffled results on request', async () => {
  const [firstVisit, ...otherVisits] = await fetchVisits()
  // The refusal below applies to one ID number, so the second visit has to belong to another
  // resident to be accepted.
  const secondVisit = otherVisits.find(({ certNumId }) => certNumId !== firstVisit?.certNumId)
  await sendControl([
    { path: VISIT_UPLOAD_PATH, answer: 'shuffle' },
    { path: VISIT_UPLOAD_PATH, answer: 'refuse', certNumId: firstVisit?.certNumId, msg: '已终止管理' },
  ])
  const { data: results } = await callServer<Result[]>(VISIT_UPLOAD_PATH, {
    followUpList: [firstVisit, secondVisit],
  })
  // With two records, shuffling swaps the results. A refused one still carries its ID number, by
  // which it can be matched to its record.
  expect(results.map(({ code, failMsg, data }) => [code, failMsg, data.certNumId])).toEqual([
    ['0', '', secondVisit?.certNumId],
    ['1', '已终止管理', firstVisit?.certNumId],
  ])
})

it.each([
  [{ answer: 'refuse', msg: '系统繁忙' }, '"msg":"系统繁忙"'],
  [{ answer: 'rubbish' }, '<html>'],
  [{ answer: 'reply', body: { code: 200 } }, '{"code":200}'],
  [{ answer: 'drop' }, 'no reply'],
  [{ answer: 'late', ms: 1 }, '"code":200'],
])('applies a fault only to the given page and number of requests: %j', async (rule, expected) => {
  // A dropped connection makes `fetch` reject. Turning that into text lets all cases be compared
  // in the same way.
  const postPage = (current: number) => post(FOLLOW_UPS_PATH, { current, size: 100 }).catch(() => 'no reply')
  await sendControl({ ...rule, path: FOLLOW_UPS_PATH, page: 2, times: 1 })
  // Page 1 neither triggers the fault nor uses it up. The first request for page 2 does both, so
  // the second one succeeds.
  expect(await postPage(1)).toContain('hyptensFollowUp')
  expect(await postPage(2)).toContain(expected)
  expect(await postPage(2)).toContain('hyptensFollowUp')
})

it('stores an upload although the reply gets lost', async () => {
  const visitsBefore = await fetchVisits()
  await sendControl({ path: VISIT_UPLOAD_PATH, answer: 'lose' })
  // The empty identifier makes this a new visit, so that storing it changes the number of visits.
  await expect(post(VISIT_UPLOAD_PATH, { followUpList: [{ ...visitsBefore[0], id: '' }] })).rejects.toThrow()
  expect(await fetchVisits()).toHaveLength(visitsBefore.length + 1)
})

/**
 * New uploads go to the end of a list, so the page must be large enough to include them.
 */
const FIRST_PAGE = { current: 1, size: 1000 }
const FAMILIES_PATH = 'app/down/sys/famContractFormData'

it.each<[string, string, JsonRecord, string?]>([
  ['the path of another server', VISIT_UPLOAD_PATH, { followUpList: [] }, 'korvel-pc'],
  ['an unknown path', 'upload/follow/appUploadFollowUp', { followUpList: [] }],
  ['a wrong key for the list', VISIT_UPLOAD_PATH, { dataList: [] }],
  ['no device ID', 'upload/contract/appUploadFamform', { familyList: [] }],
  ['no page', FAMILIES_PATH, { size: 100 }],
  ['no page size', FAMILIES_PATH, { current: 1 }],
  [
    'no IP address of a check-up machine',
    'tj/fetchBodyCheck',
    { phyExamDateGe: '2026-01-01', phyExamDateLe: '2026-01-05' },
  ],
])('rejects a request with %s', async (_case, path, body, root) => {
  // Rows without a server leave `root` undefined, which selects the default in `post`.
  expect(await callServer(path, body, root)).toMatchObject({
    code: expect.toSatisfy((code) => code >= 400),
    data: null,
  })
})

/**
 * This number must pass `validIdCard`, since that check comes before the one for fields and has
 * another message. It must also belong to none of the generated residents, because the test
 * expects nothing stored at first.
 */
const certNumId = '330106195203080016'
const residentFields = { certNumId, residentName: '沈月娥' }
/**
 * Months count from 0 in Date.UTC, so 2 is March. The signing time, 07:00 UTC, is stored as 15:00
 * in China's time zone, whereas midnight UTC is stored as a day without a time.
 */
const personalContract = {
  ...residentFields,
  id: '',
  signaTime: Date.UTC(2026, 2, 5, 7),
  validTermYear: Date.UTC(2027, 2, 5),
  accountDoctor: 'demo',
}
/**
 * The identifier 7 stands for one given by the device. The server finds no such record, assigns
 * its own identifier and remembers 7 to recognize a repeated upload.
 */
const household = {
  headResidentName: '沈月娥',
  headCertNum: certNumId,
  familyMemberList: [residentFields],
  id: 7,
}

interface UploadCase {
  path: string
  list: string
  record: JsonRecord
  /** The download that returns the record. `back` contains the values expected there. */
  from: string
  back: JsonRecord
  /** Fields with which the server refuses the record. */
  wrong: JsonRecord
}

// The rows cover what the server changes while storing: it assigns numbers, converts times and
// renames keys, such as `smokingStatus` to `smoke`. Each `wrong` value breaks one rule of the
// upload's shape, for example a day sent in milliseconds.
it.each<UploadCase>([
  {
    path: 'checklst/uploadBaseInfo',
    list: 'basicInfoList',
    record: residentFields,
    from: 'app/down/sys/baseInfoData',
    back: { ...residentFields, infoNum: expect.stringMatching(/./) },
    wrong: { residentName: '' },
  },
  {
    path: 'contract/appUploadFamform',
    list: 'familyList',
    record: household,
    from: FAMILIES_PATH,
    back: {
      headCertNum: certNumId,
      familyMemberList: [residentFields],
      houseNum: expect.stringMatching(/./),
    },
    wrong: { familyMemberList: '沈月娥@02' },
  },
  {
    path: 'contract/appUploadPerform',
    list: 'perContractFormList',
    record: personalContract,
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
])(
  'stores one record for two uploads to $path, and returns it in the next download',
  async ({ path, list, record, from, back, wrong }) => {
    const send = async (item: JsonRecord) => {
      // An empty device ID is enough, since only a missing one is rejected.
      const { data } = await callServer<Result[]>(`upload/${path}`, { [list]: [item], deviceId: '' })
      return data[0]
    }
    const isOfResident = (one: JsonRecord) => [one.certNumId, one.headCertNum].includes(certNumId)
    const fetchStored = async () => {
      const { data } = await callServer<JsonRecord[] | Record<string, JsonRecord[]>>(from, FIRST_PAGE)
      // Some downloads return the list itself, others an object that contains it, so the first
      // array found is used.
      return [data, ...Object.values(data)].find(Array.isArray)?.filter(isOfResident)
    }
    expect(await send({ ...record, ...wrong })).toMatchObject({
      code: '1',
      failMsg: expect.stringMatching(/格式|为空/),
    })
    expect(await fetchStored()).toEqual([])

    const firstResult = await send(record)
    expect(firstResult).toMatchObject({ code: '0', data: { id: expect.stringMatching(/^\d{19}$/) } })
    // The second upload carries the identifier assigned to the first, so it must replace that
    // record instead of adding another.
    await send({ ...record, id: firstResult?.data.id, itemId: firstResult?.data.id })
    expect(await fetchStored()).toEqual([expect.objectContaining({ ...back, id: firstResult?.data.id })])
  },
)

it('assigns different numbers to two contracts with the same signing time', async () => {
  const sendContracts = async (...contractFormList: JsonRecord[]) => {
    const familyList = [{ ...household, contractFormList }]
    const { data } = await callServer<Result[]>('upload/contract/appUploadFamform', {
      familyList,
      deviceId: '',
    })
    return (data[0]!.data.contractFormList as JsonRecord[]).map(({ no }) => no)
  }
  const signedContract = { signaTime: '2026-03-05 00:00:00' }
  const [contractNumber] = await sendContracts(signedContract)
  // The new contract comes first and has no number, while the known one keeps its own. Equal
  // signing times must not give both the same number.
  const contractNumbers = await sendContracts(signedContract, { ...signedContract, no: contractNumber })
  expect(new Set(contractNumbers).size).toBe(2)
  // Sending the same list again must return the number already assigned to the contract without
  // one.
  expect(await sendContracts(signedContract, { ...signedContract, no: contractNumber })).toEqual(
    contractNumbers,
  )
})

it('simulates missing grids and members, empty entries, repeated pages, and duplicate households and contracts', async () => {
  await sendControl({ path: FOLLOW_UPS_PATH, answer: 'no-grid', times: 1 })
  // The fault is used up by the first page, so visits on later pages keep their grid.
  expect((await fetchVisits()).filter((visit) => !visit.divisionId)).toHaveLength(10)
  const fetchHouseholds = async (current = 1) =>
    (await callServer<(JsonRecord | null)[]>(FAMILIES_PATH, { current, size: 50 })).data
  const householdsBefore = await fetchHouseholds()
  const householdUpload = 'upload/contract/appUploadFamform'
  await sendControl({ path: householdUpload, answer: 'fewer', times: 1 })
  const { data: results } = await callServer<Result[]>(householdUpload, {
    familyList: [household],
    deviceId: '',
  })
  expect(results).toMatchObject([{ code: '0', data: { familyMemberList: [] } }])

  await sendControl({ path: FAMILIES_PATH, answer: 'null', times: 1 })
  // The household uploaded above is last in the list, so it doesn't change the first page.
  expect(await fetchHouseholds()).toEqual([householdsBefore[0], null, ...householdsBefore.slice(1)])
  await sendControl({ path: FAMILIES_PATH, answer: 'repeat', times: 1 })
  // The request for page 9 gets the entries of page 1.
  expect(await fetchHouseholds(9)).toEqual(householdsBefore)

  // This rule switches on the duplicates in the stored lists, where they stay visible until the
  // next control message that removes it.
  await sendControl({ path: '', answer: 'twins' })
  const { data: householdsWithTwins } = await callServer<JsonRecord[]>(FAMILIES_PATH, FIRST_PAGE)
  expect(new Set(householdsWithTwins.map(({ headCertNum }) => headCertNum)).size).toBeLessThan(
    householdsWithTwins.length,
  )
  const { data: contracts } = await callServer<{ pcfList: JsonRecord[] }>(
    'app/down/sys/perContractFormData',
    FIRST_PAGE,
  )
  // Only the day is compared, because a signing time may include the time of day: "2026-03-05
  // 15:00:00" becomes "2026-03-05".
  const contractDays = contracts.pcfList.map(
    (one) => `${one.certNumId} ${String(one.signaTime).slice(0, 10)}`,
  )
  expect(new Set(contractDays).size).toBeLessThan(contractDays.length)
})
