import { beforeEach, describe, expect, it, vi } from 'vitest'
import { addModel, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { DETAIL_ROUTES } from './detail-routes'
import { resolveWithTimeout } from './header/resolve-in-time'

const certNumId = '11010519491231002X'
const residentName = '王桂兰'
const forms = '/pages/demo/fang'

let feedback: TestFeedback

beforeEach(async () => {
  feedback = installTestPlatform().feedback
  await prepareDatabase()
})

const open = (routeKey: string, certNum = certNumId) =>
  resolveWithTimeout(DETAIL_ROUTES.get(routeKey)!, certNum)

type Rows = [table: string, ...rows: Record<string, unknown>[]][]

const archive = (...basicInfoHistoryList: object[]): Rows[number] => [
  'profile',
  { id: 5, certNumId, residentName, data: { residentName, certNumId, basicInfoHistoryList } },
]
const hypertension = { historyName: '0202', id: 7 }
const visits: Rows[number] = [
  'followUp',
  { id: 1, certNumId, type: 1, followupDate: 100 },
  { id: 2, certNumId, type: 1, followupDate: 300 },
  { id: 3, certNumId, type: 1, followupDate: 400, is_deleted: 1 },
  { id: 4, certNumId, type: 2, followupDate: 500 },
  { id: 5, certNumId: 'another', type: 1, followupDate: 600 },
]
const newVisit = { mode: 'info', type: 'switch', data: { residentName, certNumId } }

it.each<[string, string, Rows, object]>([
  [
    'the latest visit of the kind',
    'hypertension-followup',
    [visits],
    { url: `${forms}/heightVisit`, params: { mode: 'info', type: 'edit', id: 2 } },
  ],
  [
    'a first visit of a resident with the disease',
    'hypertension-followup',
    [archive(hypertension)],
    { url: `${forms}/heightVisit`, params: newVisit, notice: '暂无高血压随访，跳转到新增页面' },
  ],
  [
    'no visit for a disease that was only looked at',
    'hypertension-followup',
    [archive({ historyName: '0202', value: '' })],
    { error: '该居民没有高血压' },
  ],
  [
    'a first visit by the code that the archive uses for the lung disease',
    'copd-followup',
    [archive({ historyName: '0204', value: '1' })],
    { url: `${forms}/copdVisit`, params: newVisit, notice: '暂无慢阻肺随访，跳转到新增页面' },
  ],
  [
    'no visit when the archive can’t be read',
    'diabetes-followup',
    [['profile', { certNumId, data: '{"basicInfo' }]],
    { error: '查询个人档案失败' },
  ],
  ['no visit without an archive', 'diabetes-followup', [], { error: '暂无个人档案,无法转换随访' }],
  [
    'a first general visit, whatever the diseases',
    'common-followup',
    [archive()],
    { url: `${forms}/commonVisit`, params: newVisit, notice: '暂无一般人群随访，跳转到新增页面' },
  ],
  ['no general visit without an archive', 'common-followup', [], { error: '暂无个人档案,无法随访' }],
  [
    'a contract like the latest one',
    'person-sign',
    [
      archive(),
      [
        'personSign',
        { id: 1, certNumId, lastTime: 9 },
        { id: 2, certNumId, lastTime: 9 },
        { id: 3, certNumId },
      ],
    ],
    { url: `${forms}/personSign`, params: { type: 'create', id: 2 } },
  ],
  [
    'a first contract',
    'person-sign',
    [archive()],
    { url: `${forms}/personSign`, params: { type: 'create1', certNumId, residentName, specPopClass: null } },
  ],
  ['no contract without an archive', 'person-sign', [], { error: '无个人档案，请先建个人档案' }],
  [
    'the archive',
    'profile',
    [archive()],
    { url: '/pages/demo/info/index', params: { mode: 'info', type: 'edit', id: 5 } },
  ],
  [
    'the household, on the page of its contracts',
    'family-sign',
    [['familyFile', { id: 3, headCertNum: certNumId }]],
    { url: `${forms}/familyInfo`, params: { mode: 'info', type: 'edit', id: 3, index: 2 } },
  ],
  [
    'for a member only who heads the household',
    'family-sign',
    [
      [
        'familyFile',
        { id: 3, headResidentName: '李强', headCertNum: '1', data: { familyMemberList: [{ certNumId }] } },
      ],
    ],
    { error: '该居民是李强家的成员，请从户主打开家庭档案和签约' },
  ],
  [
    'a dietary visit, also without an archive',
    'tcm-dietary',
    [],
    { url: '/pages/demo/dietary/tcm-dietary-form', params: { mode: 'info', type: 'create', certNumId } },
  ],
])('finds %s', async (_case, routeKey, rows, answer) => {
  for (const [table, ...records] of rows) for (const record of records) await addModel(table, record)
  expect(await open(routeKey)).toMatchObject(answer)
})

it('finds records that end in a small letter as well as in a capital one', async () => {
  const small = certNumId.toLowerCase()
  for (const table of ['profile', 'commonFollowUp', 'personSign'])
    await addModel(table, { id: 8, certNumId: small, data: {} })
  await addModel('familyFile', { id: 8, headCertNum: small })
  for (const routeKey of ['profile', 'common-followup', 'person-sign', 'family-file'])
    expect(await open(routeKey)).toMatchObject({ params: { id: 8 } })
  platform.storage.set('gxyMindList', JSON.stringify([{ certNumId: small }]))
  expect(await open('hypertension-archive')).toHaveProperty('url')
})

it('gives nobody’s records to a resident without an ID number', async () => {
  await addModel('profile', { id: 1, certNumId: '', data: {} })
  await addModel('familyFile', { id: 1, headCertNum: '', is_deleted: 1 })
  expect(await open('profile', '')).toEqual({ error: '暂无数据' })
  expect(await open('family-file', '')).toEqual({ error: '暂无数据' })
  expect(feedback.questions).toEqual([])
})

it('knows a special archive as soon as it is in its list, and none in a damaged list', async () => {
  const target = { url: `${forms}/heightDiagnose`, params: { mode: 'info', type: 'edit', certNumId } }
  for (const [stored, answer] of [
    ['[{"certNumId":"1"}]', { error: '暂无数据' }],
    [JSON.stringify([{ certNumId }]), target],
    ['[{"certNumId":', { error: '暂无数据' }],
  ] as const) {
    platform.storage.set('gxyMindList', stored)
    expect(await open('hypertension-archive')).toEqual(answer)
  }
})

describe('a deleted household', () => {
  const deleted = { headCertNum: certNumId, is_deleted: 1 }

  it.each<[string, object, string]>([
    ['its columns', { familyMembers: '王桂兰@本人，李强@子', detailAddr: '1号' }, '家庭成员2人，地址已填'],
    [
      'its form',
      { data: { familyMemberList: [{}, {}, {}], signingStatus: '1' } },
      '家庭成员3人，已填签约状态',
    ],
    ['nothing', {}, '基本未填写'],
  ])('is described by %s and comes back only when the doctor says so', async (_case, facts, summary) => {
    await addModel('familyFile', { id: 4, ...deleted, ...facts })
    expect(await open('family-file')).toEqual({ error: '已取消恢复' })
    expect(await findModel('familyFile', 'is_deleted = 1')).toHaveLength(1)
    expect(feedback.questions[0]?.content).toContain(`· 删除时间：时间未知\n· 已填数据：${summary}\n`)

    feedback.answers.push(true)
    expect(await open('family-file')).toMatchObject({ params: { id: 4 }, notice: '已恢复已删除的家庭档案' })
    expect(await findModel('familyFile', 'is_deleted = 0')).toHaveLength(1)
  })

  it('is chosen among the first six when there are several', async () => {
    const choose = vi.spyOn(platform.feedback, 'choose')
    const delete_time = new Date(2026, 4, 1).getTime()
    for (let id = 1; id <= 7; id++) {
      await addModel('familyFile', { id, ...deleted, houseNum: `F${id}`, familyPhone: '1', delete_time })
    }
    feedback.answers.push(1)
    expect(await open('family-file')).toMatchObject({ params: { id: 2 } })
    expect(choose.mock.calls[0]![0]).toHaveLength(6)
    expect(choose.mock.calls[0]![0][1]).toBe('F2（05-01删除 · 电话已填）')
  })
})

describe('the time limit of a look-up', () => {
  beforeEach(() => {
    vi.useFakeTimers()
    return () => vi.useRealTimers()
  })

  const later = <T>(ms: number, value: T) =>
    new Promise<T>((resolve) => {
      setTimeout(resolve, ms, value)
    })
  const target = { url: '/pages/found' }

  it.each([
    [2_999, target],
    [3_001, undefined],
  ])('after %i ms answers %o', async (ms, answer) => {
    const found = resolveWithTimeout(() => later(ms, target), certNumId)
    await vi.advanceTimersByTimeAsync(ms)
    expect(await found).toEqual(answer)
  })

  it('stands still while the doctor reads a question, and allows none once it is over', async () => {
    const patient = resolveWithTimeout(async ({ ask }) => ask(() => later(60_000, target)), certNumId)
    await vi.advanceTimersByTimeAsync(60_000)
    expect(await patient).toEqual(target)

    const question = vi.fn(async () => target)
    const late = resolveWithTimeout(async ({ ask }) => {
      await later(5_000, undefined)
      return ask(question)
    }, certNumId)
    await vi.advanceTimersByTimeAsync(5_000)
    expect(await late).toBeUndefined()
    expect(question).not.toHaveBeenCalled()
  })
})
