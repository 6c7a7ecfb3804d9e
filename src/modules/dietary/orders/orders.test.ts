/** Simulates bad connections. No order may be placed twice, and none may get lost. */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createVillagerDataCrypto } from '@/api/villager-data'
import { addModel, editModel, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { NotSentError, platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { DIETARY_CREDENTIALS } from '../../../../sample/data/settings'
import { DietaryPlatform } from '../../../../sample/dietary-platform'
import { SampleRecords } from '../../../../sample/records'
import { DIETARY_TABLE, type DietaryRow, parseOrderAttempt, parseOrderIds } from '../record'
import { saveDietaryFollowUp } from '../save'
import { orderFromList } from './order-from-list'
import { buildOrderMark } from './payload'
import { placeOrders } from './place'

/** After these disturbances, it is certain that nothing was ordered. */
const HARMLESS_DISTURBANCES = ['dead-spot', 'offline', 'refused', 'declined'] as const
/**
 * What can happen to an order request. After "lost", "accepted" and "half", the platform has created the orders, but its
 * reply is missing or incomplete.
 */
const DISTURBANCES = [
  ...HARMLESS_DISTURBANCES,
  'none',
  'expired',
  'lost',
  'accepted',
  'broken',
  'half',
] as const
type Disturbance = (typeof DISTURBANCES)[number]

let feedback: TestFeedback
let records: SampleRecords
/** The disturbances of the next order requests, one for each. */
let disturbances: Disturbance[]

// Runs the ordering code against a simulated platform. Every HTTP request passes through the
// disturbances below, and each question put through `ask` is answered with yes.
beforeEach(async () => {
  setActivePinia(createPinia())
  feedback = installTestPlatform().feedback
  await prepareDatabase()
  // A count instead of a flag, so that with nested masks the last one must be closed before a
  // question may appear.
  let openMaskCount = 0
  platform.feedback.wait = () => {
    openMaskCount++
    return { title() {}, close: () => void openMaskCount-- }
  }
  platform.feedback.ask = async () => {
    // No question may appear while a loading mask is open.
    expect(openMaskCount).toBe(0)
    return true
  }
  records = new SampleRecords('usual')
  disturbances = []
  const dietaryPlatform = new DietaryPlatform(() => records)
  platform.storage.set('setOptions', { korvelSystemConfig: { url: 'http://shop', ...DIETARY_CREDENTIALS } })
  // Disturbances handled before the call of `answer` strike before the simulated platform has seen
  // the order. Those handled after it spoil only the reply, while the order already exists.
  platform.http.request = async ({ url, method = 'GET', body, headers = {} }) => {
    const path = url.replace('http://shop/outapi/', '')
    const isOrder = path.includes('batch_create')
    // The entry is only looked at, not removed, so every request fails, even the connection check
    // in `sendOrders`. No attempt gets stored then.
    if (disturbances[0] === 'dead-spot') throw new Error('request:fail timeout')
    // Only order requests use up an entry. Once the list is empty they get "none", so an order
    // that is sent again after "expired" goes through.
    const disturbance = (isOrder && disturbances.shift()) || 'none'
    if (disturbance === 'offline') throw new NotSentError('request:fail')
    // The same error as for "lost", but no order was created. The application can't tell the two
    // apart, so it must treat both as unanswered.
    if (disturbance === 'broken') throw new Error('request:fail timeout')
    if (disturbance === 'refused') return { status: 200, data: { status: 500, msg: '库存不足', data: null } }
    if (disturbance === 'declined') {
      const { batches } = body as { batches: object[] }
      // Alternates between the two forms that `isOrderDeclined` must recognize: three batches get
      // `{}`, `[]` and `{}`.
      return {
        status: 200,
        data: { status: 200, data: batches.map((_, i) => ({ order_ids: i % 2 ? [] : {} })) },
      }
    }
    if (disturbance === 'expired') return { status: 200, data: { status: 410003, msg: '登录已过期' } }
    const authorization = headers['authori-zation'] ?? ''
    const reply = dietaryPlatform.answer(
      { root: 'outapi', method, path, body: { ...(body as object) } },
      { authorization, platformType: headers['Platform-type'] ?? '' },
    )
    if (disturbance === 'lost') throw new Error('request:fail timeout')
    if (disturbance === 'accepted') return { status: 202, data: '' }
    const { data } = reply
    // For "half", three results shrink to two. Their number no longer matches the rows, so
    // `sendOrders` assigns none of them and keeps all attempts.
    return {
      status: 200,
      data: disturbance === 'half' && Array.isArray(data) ? { ...reply, data: data.slice(1) } : reply,
    }
  }
})

const PRODUCTS_JSON = JSON.stringify([{ id: 501, count: 2 }])
/**
 * The name contains the row's ID, so that an order can be traced back to its row by the resident's
 * name.
 */
const addRow = (id: number) =>
  addModel(DIETARY_TABLE, {
    id,
    residentName: `居民${id}`,
    certNumId: `C${id}`,
    phone: '13800138000',
    tcmData: PRODUCTS_JSON,
    updateTime: id,
  })
const readRow = async (id: number) => (await findModel<DietaryRow>(DIETARY_TABLE, 'id = ?', [id]))[0]!
const getOrderIds = () => records.find('order').map(({ order_id }) => String(order_id))

it('repeats an order only if the doctor asks for it, and loses no order when requests fail', async () => {
  const ids = [1, 2, 3]
  let seed = 7
  // The fixed seed makes every run repeat the same rounds. From 7, the first product is 337,897,
  // and modulo the 10 disturbances this gives 7, so the first round gets "accepted". The products
  // stay far below 2^53 and are therefore exact.
  const getRandomIntBelow = (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % limit
  }
  for (const id of ids) await addRow(id)
  const getStoredOrderIds = (row: DietaryRow) => Object.values(parseOrderIds(row.order_ids)).flat()
  /** IDs of orders that are stored in their record, or that the doctor has repeated. */
  const settledOrderIds = new Set<string>()
  for (let round = 0; round < 300; round++) {
    const disturbance = DISTURBANCES[getRandomIntBelow(DISTURBANCES.length)]!
    disturbances = [disturbance]
    // A 0 leaves the follow-up out, so some rounds select nothing and must not create an order.
    const selectedIds = ids.filter(() => getRandomIntBelow(2))
    const orderCountBefore = getOrderIds().length
    const rowsBefore = await Promise.all(ids.map(readRow))
    const orderableRows = rowsBefore.filter(
      (row) => selectedIds.includes(row.id) && !parseOrderAttempt(row.order_attempt),
    )
    // Only a 0, in about one round of five, repeats the selected follow-ups. Otherwise those with
    // an unanswered attempt must be skipped.
    const repeatedIds = getRandomIntBelow(5) ? [] : selectedIds
    const request = {
      type: getRandomIntBelow(2) ? 'doctor' : 'villager',
      ids: selectedIds,
      doctors: [31],
      again: repeatedIds,
    } as const
    // Simulates a double tap.
    const outcomes = await Promise.all([placeOrders(request), placeOrders(request)])
    // The first call sets `isOrdering` before it waits for anything, so the second one finds it
    // set and returns at once.
    expect(outcomes[1]).toBeUndefined()
    // Only an upper limit, because a disturbance may prevent orders. With one doctor, each row
    // gets at most one: if rows 1 and 2 are selected and row 2 is unanswered, the limit is 1, or 2
    // if they are repeated.
    expect(getOrderIds().length - orderCountBefore).toBeLessThanOrEqual(
      repeatedIds.length ? selectedIds.length : orderableRows.length,
    )

    const rowsAfter = await Promise.all(ids.map(readRow))
    const getAttempts = (rows: readonly DietaryRow[]) => rows.map(({ order_attempt }) => order_attempt)
    // Compares the stored text, so an attempt from an earlier round must also come back with its
    // original time. Its order may exist.
    if (HARMLESS_DISTURBANCES.some((kind) => kind === disturbance))
      expect(getAttempts(rowsAfter)).toEqual(getAttempts(rowsBefore))
    const storedOrderIds = rowsAfter.flatMap(getStoredOrderIds)
    // No order ID may appear in two records, or twice in one.
    expect(new Set(storedOrderIds).size).toBe(storedOrderIds.length)
    // An order must be stored in its resident's record, or that record must still have an unanswered attempt.
    for (const { order_id, mark = '', real_name = '' } of records.find('order')) {
      if (settledOrderIds.has(String(order_id))) continue
      // Orders by the doctor name the resident in `mark`, those by the villager in `real_name`.
      // With IDs from 1 to 3 no name is part of another, whereas "居民1" would also match "居民10".
      const rowIndex = rowsAfter.findIndex(({ residentName }) =>
        `${mark}${real_name}`.includes(residentName!),
      )
      const row = rowsAfter[rowIndex]!
      const isStored = getStoredOrderIds(row).includes(String(order_id))
      // A record with an unanswered attempt gains an order only if the doctor repeats it. Storing
      // the new order clears the attempt, so the earlier order counts as settled although its ID
      // is never stored.
      const isRepeated = getStoredOrderIds(row).length > getStoredOrderIds(rowsBefore[rowIndex]!).length
      if (isStored || isRepeated) settledOrderIds.add(String(order_id))
      else expect(parseOrderAttempt(row.order_attempt)).toBeDefined()
    }
  }
})

it.each([
  { what: 'the selected records without an order', isTicked: true, answers: ['skip', 'skip'] },
  { what: 'the page’s records without an order if none is selected', isTicked: false, answers: [] },
] as const)('places orders for $what', async ({ isTicked, answers }) => {
  await addModel('tcm_village_doctor', { id: 1, doctor_id: '31', is_bound: 1 })
  for (const id of [1, 2, 3, 4]) await addRow(id)
  // Row 2 has an order for doctor 31, row 3 one for doctor 32, and row 4 an unanswered attempt.
  // Only row 1 is left to order in both cases.
  await editModel(DIETARY_TABLE, 'id = 2', { order_ids: '{"31":["a"]}' })
  await editModel(DIETARY_TABLE, 'id = 3', { order_ids: '{"32":["b"]}' })
  await editModel(DIETARY_TABLE, 'id = 4', { order_attempt: '{"at":1,"type":"doctor"}' })
  feedback.answers.push(...answers)
  const ask = vi.spyOn(feedback, 'ask')
  const pageRows = await findModel<DietaryRow>(DIETARY_TABLE)
  expect(await orderFromList('doctor', { ticked: isTicked ? pageRows : [], shown: pageRows })).toBe(true)
  expect(records.find('order')).toMatchObject([{ mark: expect.stringContaining('居民1') }])
  expect(feedback.answers).toEqual([])
  if (!isTicked)
    expect(ask).toHaveBeenCalledWith(
      expect.objectContaining({ content: expect.stringMatching(/有 1 条未下单.*\n另有 1 条/) }),
    )
})

it('shows the ID of an order that can’t be stored, and keeps the order marked as unanswered', async () => {
  await addRow(1)
  const { http, sqlite, feedback } = platform
  const { request } = http
  const { run: runSql } = sqlite
  // Writing starts to fail only when the reply to the order is there, so the attempt is already
  // stored. It keeps failing, so the second try in `sendOrders` fails as well.
  http.request = async (message) => {
    const reply = await request(message)
    if (message.url.includes('batch_create')) sqlite.run = () => Promise.reject(new Error('disk is full'))
    return reply
  }
  // The spy still calls the function from `beforeEach`, so the question must also wait until the
  // loading mask is closed.
  const ask = vi.spyOn(feedback, 'ask')
  expect(await placeOrders({ type: 'doctor', ids: [1], doctors: [31] })).toMatchObject({ placed: 1 })
  sqlite.run = runSql
  expect(ask).toHaveBeenCalledWith(
    expect.objectContaining({ content: expect.stringContaining(getOrderIds()[0]!) }),
  )
  // The order IDs and the removal of the attempt are written in one edit. When that fails, the
  // attempt remains and blocks another order.
  expect(parseOrderAttempt((await readRow(1)).order_attempt)).toBeDefined()
})

it('refuses to reassign a follow-up with an unanswered order to another resident', async () => {
  await addRow(1)
  disturbances = ['lost']
  await placeOrders({ type: 'doctor', ids: [1], doctors: [31] })
  const saveForResident = (certNumId: string) =>
    saveDietaryFollowUp({
      id: 1,
      read: {},
      shown: {},
      now: { residentName: '居民2', certNumId, tcmData: [] },
    })
  // Both calls change the name to 居民2, so the card ID decides: "C2" is another person, while "c1"
  // matches the stored "C1" despite its case.
  await expect(saveForResident('C2')).rejects.toThrow('居民1的订单')
  await expect(saveForResident('c1')).resolves.toMatchObject({ id: 1 })
})

it('encrypts a villager’s data with the new token after the first one has expired', async () => {
  await addRow(1)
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
    unorderable: ['无名茶'],
  })
  expect(records.find('order')).toMatchObject([{ real_name: '居民1', certNumId: 'C1', platformType: '2' }])
  // Even a token of five characters must give a usable key. Empty values pass through unencrypted.
  const { encryptField, decryptField } = createVillagerDataCrypto('short')
  expect([encryptField(''), encryptField(null), decryptField(String(encryptField('李秀英')))]).toEqual([
    '',
    null,
    '李秀英',
  ])
})

// Without a phone number the brackets disappear too, and a remark by the doctor comes first.
it.each([
  ['13800138000', '', '代 李秀英(138****8000) 下单'],
  ['1234567', '', '代 李秀英(***4567) 下单'],
  ['', '少糖', '少糖 代 李秀英 下单'],
])('names the resident in the order’s remark: phone "%s", remark "%s"', (phone, remark, mark) =>
  expect(buildOrderMark({ residentName: '李秀英', phone, data: JSON.stringify({ remark }) })).toBe(mark),
)
