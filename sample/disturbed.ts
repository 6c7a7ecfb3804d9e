import { setTimeout } from 'node:timers/promises'
import { toJson } from './exact-json'
import type { FaultRule } from './faults'
import type { SampleRecords } from './records'
import { RequestError } from './refusal'
import { type ApiRequest, answerRequest } from './requests'
import { omitKeys, toRecord, toRecords } from './values'

export interface Reply {
  status: number
  body: string
}

/** Answers as far as the rules let it; nothing when the connection shall break. */
export async function answerWithFaults(
  rules: FaultRule[],
  answer: () => unknown,
): Promise<Reply | undefined> {
  const find = (kind: FaultRule['answer']) => rules.find((rule) => rule.answer === kind)

  const late = find('late')
  if (late) await setTimeout(late.ms ?? 3000, undefined, { ref: false })
  if (find('drop')) return undefined
  if (find('rubbish')) return { status: 200, body: '<html><body>系统维护中</body></html>' }
  const status = find('status')
  if (status) return { status: status.status ?? 500, body: '' }
  const reply = find('reply')
  if (reply) return { status: 200, body: toJson(reply.body) }

  const envelope = answer()
  return find('lose') ? undefined : { status: 200, body: toJson(envelope) }
}

/** Answers a device's call to one of the servers that keep the records. */
export const answerRecordRequest = (
  call: ApiRequest,
  records: SampleRecords,
  rules: FaultRule[],
): Promise<Reply | undefined> => answerWithFaults(rules, () => answerCall(call, records, rules))

const withNull = (list: unknown[]) => (list.length ? [list[0], null, ...list.slice(1)] : list)
const withoutGrids = (list: unknown[]) =>
  list.map((record, i) => (i % 10 === 3 ? omitKeys(toRecord(record), 'divisionId', 'divisionName') : record))

/** What the server keeps is the very record of the answer. */
function forgetMembers(results: unknown[]): unknown[] {
  for (const { data } of toRecords(results)) {
    const household = toRecord(data)
    if (household.familyMemberList)
      household.familyMemberList = toRecords(household.familyMemberList).slice(1)
  }
  return results
}

/** A reply is a list, or has lists among its members. */
function changeLists(data: unknown, change: (list: unknown[]) => unknown[]): unknown {
  if (Array.isArray(data)) return change(data)
  const members = Object.entries(toRecord(data))
  return Object.fromEntries(
    members.map(([name, value]) => [name, Array.isArray(value) ? change(value) : value]),
  )
}

function answerCall(call: ApiRequest, records: SampleRecords, rules: FaultRule[]) {
  const isOn = (kind: FaultRule['answer']) => rules.some((rule) => rule.answer === kind)
  const refusal = (certNumId?: string) => {
    const rule = rules.find((one) => one.answer === 'refuse' && one.certNumId === certNumId)
    return rule && (rule.msg ?? '平台拒绝了这次请求')
  }
  try {
    const refused = refusal()
    if (refused) throw new RequestError(500, refused)
    const asked = isOn('repeat') ? { ...call, body: { ...call.body, current: 1 } } : call
    let data = answerRequest(asked, records, refusal)
    if (isOn('fewer')) data = changeLists(data, forgetMembers)
    if (isOn('shuffle')) data = changeLists(data, (list) => list.toReversed())
    if (isOn('no-grid')) data = changeLists(data, withoutGrids)
    if (isOn('null')) data = changeLists(data, withNull)
    return { code: 200, success: true, msg: '操作成功', data }
  } catch (error) {
    if (!(error instanceof RequestError)) throw error
    return { code: error.code, success: false, msg: error.message, data: null }
  }
}
