/** Doctors order over bad connections: no order is doubled, and none is kept quiet. */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createVillagerDataCrypto } from '@/api/villager-data'
import { addModel, editModel, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { NotSentError, platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { DIETARY_CLIENT } from '../../../../sample/data/settings'
import { DietaryPlatform } from '../../../../sample/dietary-platform'
import { SampleRecords } from '../../../../sample/records'
import { DIETARY_TABLE, type DietaryRow, parseOrderAttempt, parseOrderIds } from '../record'
import { saveDietaryFollowUp } from '../save'
import { orderFromList } from './order-from-list'
import { buildOrderMark } from './payload'
import { placeOrders } from './place'

/** After these nobody has to ask whether something was ordered. */
const HARMLESS = ['dead-spot', 'offline', 'refused', 'declined'] as const
const DISTURBANCES = [...HARMLESS, 'none', 'expired', 'lost', 'accepted', 'broken', 'half'] as const
type Disturbance = (typeof DISTURBANCES)[number]

let feedback: TestFeedback
let records: SampleRecords
/** What happens to the next orders, in turn. */
let disturbances: Disturbance[]

beforeEach(async () => {
  setActivePinia(createPinia())
  feedback = installTestPlatform().feedback
  await prepareDatabase()
  let covers = 0
  platform.feedback.wait = () => {
    covers++
    return { title() {}, close: () => void covers-- }
  }
  platform.feedback.ask = async () => {
    // Nobody can answer beneath a waiting box.
    expect(covers).toBe(0)
    return true
  }
  records = new SampleRecords('usual')
  disturbances = []
  const shop = new DietaryPlatform(() => records)
  platform.storage.set('setOptions', { korvelSystemConfig: { url: 'http://shop', ...DIETARY_CLIENT } })
  platform.http.request = async ({ url, method = 'GET', body, headers = {} }) => {
    const path = url.replace('http://shop/outapi/', '')
    const isOrder = path.includes('batch_create')
    if (disturbances[0] === 'dead-spot') throw new Error('request:fail timeout')
    const disturbance = (isOrder && disturbances.shift()) || 'none'
    if (disturbance === 'offline') throw new NotSentError('request:fail')
    if (disturbance === 'broken') throw new Error('request:fail timeout')
    if (disturbance === 'refused') return { status: 200, data: { status: 500, msg: '库存不足', data: null } }
    if (disturbance === 'declined') {
      const { batches } = body as { batches: object[] }
      return {
        status: 200,
        data: { status: 200, data: batches.map((_, i) => ({ order_ids: i % 2 ? [] : {} })) },
      }
    }
    if (disturbance === 'expired') return { status: 200, data: { status: 410003, msg: '登录已过期' } }
    const authorization = headers['authori-zation'] ?? ''
    const answer = shop.answer(
      { root: 'outapi', method, path, body: { ...(body as object) } },
      { authorization, platformType: headers['Platform-type'] ?? '' },
    )
    if (disturbance === 'lost') throw new Error('request:fail timeout')
    if (disturbance === 'accepted') return { status: 202, data: '' }
    const { data } = answer
    return {
      status: 200,
      data: disturbance === 'half' && Array.isArray(data) ? { ...answer, data: data.slice(1) } : answer,
    }
  }
})

const cart = JSON.stringify([{ id: 501, count: 2 }])
const newRow = (id: number) =>
  addModel(DIETARY_TABLE, {
    id,
    residentName: `居民${id}`,
    certNumId: `C${id}`,
    phone: '13800138000',
    tcmData: cart,
    updateTime: id,
  })
const rowWith = async (id: number) => (await findModel<DietaryRow>(DIETARY_TABLE, 'id = ?', [id]))[0]!
const ordered = () => records.find('order').map(({ order_id }) => String(order_id))

it('never orders twice without being told to, and never forgets what was taken', async () => {
  const ids = [1, 2, 3]
  let seed = 7
  const chance = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  for (const id of ids) await newRow(id)
  const ordersOf = (row: DietaryRow) => Object.values(parseOrderIds(row.order_ids)).flat()
  /** Orders that stand at their record, or in whose place the doctor has ordered anew. */
  const settled = new Set<string>()
  for (let run = 0; run < 300; run++) {
    const disturbance = DISTURBANCES[chance(DISTURBANCES.length)]!
    disturbances = [disturbance]
    const chosen = ids.filter(() => chance(2))
    const before = ordered().length
    const waiting = await Promise.all(ids.map(rowWith))
    const open = waiting.filter((row) => chosen.includes(row.id) && !parseOrderAttempt(row.order_attempt))
    const again = chance(5) ? [] : chosen
    const order = { type: chance(2) ? 'doctor' : 'villager', ids: chosen, doctors: [31], again } as const
    // An impatient doctor taps twice.
    const answers = await Promise.all([placeOrders(order), placeOrders(order)])
    expect(answers[1]).toBeUndefined()
    expect(ordered().length - before).toBeLessThanOrEqual(again.length ? chosen.length : open.length)

    const rows = await Promise.all(ids.map(rowWith))
    const attempts = (some: readonly DietaryRow[]) => some.map(({ order_attempt }) => order_attempt)
    if (HARMLESS.some((kind) => kind === disturbance)) expect(attempts(rows)).toEqual(attempts(waiting))
    const known = rows.flatMap(ordersOf)
    expect(new Set(known).size).toBe(known.length)
    // An order is never noted at somebody else's record, and one that isn't noted is in doubt.
    for (const { order_id, mark = '', real_name = '' } of records.find('order')) {
      if (settled.has(String(order_id))) continue
      const position = rows.findIndex(({ residentName }) => `${mark}${real_name}`.includes(residentName!))
      const row = rows[position]!
      const isNoted = ordersOf(row).includes(String(order_id))
      const isReplaced = ordersOf(row).length > ordersOf(waiting[position]!).length
      if (isNoted || isReplaced) settled.add(String(order_id))
      else expect(parseOrderAttempt(row.order_attempt)).toBeDefined()
    }
  }
})

it.each([
  { what: 'ticked records but for those with an order', isTicked: true, answers: ['skip', 'skip'] },
  { what: 'what surely has none, where nobody has ticked any', isTicked: false, answers: [] },
] as const)('orders $what', async ({ isTicked, answers }) => {
  await addModel('tcm_village_doctor', { id: 1, doctor_id: '31', is_bound: 1 })
  for (const id of [1, 2, 3, 4]) await newRow(id)
  await editModel(DIETARY_TABLE, 'id = 2', { order_ids: '{"31":["a"]}' })
  await editModel(DIETARY_TABLE, 'id = 3', { order_ids: '{"32":["b"]}' })
  await editModel(DIETARY_TABLE, 'id = 4', { order_attempt: '{"at":1,"type":"doctor"}' })
  feedback.answers.push(...answers)
  const ask = vi.spyOn(feedback, 'ask')
  const shown = await findModel<DietaryRow>(DIETARY_TABLE)
  expect(await orderFromList('doctor', { ticked: isTicked ? shown : [], shown })).toBe(true)
  expect(records.find('order')).toMatchObject([{ mark: expect.stringContaining('居民1') }])
  expect(feedback.answers).toEqual([])
  if (!isTicked)
    expect(ask).toHaveBeenCalledWith(
      expect.objectContaining({ content: expect.stringMatching(/有 1 条未下单.*\n另有 1 条/) }),
    )
})

it('tells the number of an order that the device cannot store, and keeps it in doubt', async () => {
  await newRow(1)
  const { http, sqlite, feedback } = platform
  const { request } = http
  const { run } = sqlite
  http.request = async (message) => {
    const answer = await request(message)
    if (message.url.includes('batch_create')) sqlite.run = () => Promise.reject(new Error('disk is full'))
    return answer
  }
  const ask = vi.spyOn(feedback, 'ask')
  expect(await placeOrders({ type: 'doctor', ids: [1], doctors: [31] })).toMatchObject({ placed: 1 })
  sqlite.run = run
  expect(ask).toHaveBeenCalledWith(
    expect.objectContaining({ content: expect.stringContaining(ordered()[0]!) }),
  )
  expect(parseOrderAttempt((await rowWith(1)).order_attempt)).toBeDefined()
})

it('leaves an order that may exist with the resident for whom it was placed', async () => {
  await newRow(1)
  disturbances = ['lost']
  await placeOrders({ type: 'doctor', ids: [1], doctors: [31] })
  const save = (certNumId: string) =>
    saveDietaryFollowUp({
      id: 1,
      read: {},
      shown: {},
      now: { residentName: '居民2', certNumId, tcmData: [] },
    })
  await expect(save('C2')).rejects.toThrow('居民1的订单')
  await expect(save('c1')).resolves.toMatchObject({ id: 1 })
})

it('encrypts a villager with the token that goes out, also when the first one had run out', async () => {
  await newRow(1)
  await editModel(DIETARY_TABLE, {
    tcmData: JSON.stringify([
      { id: 501, count: 2 },
      { name: '无名茶', count: 1 },
    ]),
  })
  disturbances = ['expired']
  expect(await placeOrders({ type: 'villager', ids: [1], doctors: [31] })).toEqual({
    placed: 1,
    uncertain: 0,
    declined: 0,
    unsold: ['无名茶'],
  })
  expect(records.find('order')).toMatchObject([{ real_name: '居民1', certNumId: 'C1', platformType: '2' }])
  const { encryptField, decryptField } = createVillagerDataCrypto('short')
  expect([encryptField(''), encryptField(null), decryptField(String(encryptField('李秀英')))]).toEqual([
    '',
    null,
    '李秀英',
  ])
})

it.each([
  ['13800138000', '', '代 李秀英(138****8000) 下单'],
  ['1234567', '', '代 李秀英(***4567) 下单'],
  ['', '少糖', '少糖 代 李秀英 下单'],
])('says for whom it is: phone "%s", remark "%s"', (phone, remark, mark) =>
  expect(buildOrderMark({ residentName: '李秀英', phone, data: JSON.stringify({ remark }) })).toBe(mark),
)
