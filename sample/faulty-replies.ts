import { setTimeout } from 'node:timers/promises'
import { toJson } from './exact-json'
import type { FaultRule } from './faults'
import type { SampleRecords } from './records'
import { RequestError } from './request-error'
import { type ApiRequest, answerRequest } from './requests'
import { omitKeys, toRecord, toRecords } from './values'

export interface Reply {
  status: number
  body: string
}

/** Applies the fault rules to an answer. Returns undefined if the connection is to be broken. */
export async function answerWithFaults(
  rules: FaultRule[],
  getAnswer: () => unknown,
): Promise<Reply | undefined> {
  const findRule = (kind: FaultRule['answer']) => rules.find((rule) => rule.answer === kind)

  const delayRule = findRule('late')
  if (delayRule) await setTimeout(delayRule.ms ?? 3000, undefined, { ref: false })
  if (findRule('drop')) return undefined
  if (findRule('rubbish')) return { status: 200, body: '<html><body>系统维护中</body></html>' }
  const statusRule = findRule('status')
  if (statusRule) return { status: statusRule.status ?? 500, body: '' }
  const fixedReplyRule = findRule('reply')
  if (fixedReplyRule) return { status: 200, body: toJson(fixedReplyRule.body) }

  const replyData = getAnswer()
  return findRule('lose') ? undefined : { status: 200, body: toJson(replyData) }
}

/** Returns the reply to a request to the system server or the client server, with the faults that `rules` ask for. */
export const answerRecordRequest = (
  request: ApiRequest,
  records: SampleRecords,
  rules: FaultRule[],
): Promise<Reply | undefined> => answerWithFaults(rules, () => createReplyEnvelope(request, records, rules))

const insertNull = (list: unknown[]) => (list.length ? [list[0], null, ...list.slice(1)] : list)
const omitSomeGrids = (list: unknown[]) =>
  list.map((record, i) => (i % 10 === 3 ? omitKeys(toRecord(record), 'divisionId', 'divisionName') : record))

/** Changes the records in place, so that the server loses these members, too. */
function removeFirstMembers(results: unknown[]): unknown[] {
  for (const { data } of toRecords(results)) {
    const household = toRecord(data)
    if (household.familyMemberList)
      household.familyMemberList = toRecords(household.familyMemberList).slice(1)
  }
  return results
}

/** Applies a change to each list in a reply, which is a list itself or an object with lists. */
function changeLists(data: unknown, change: (list: unknown[]) => unknown[]): unknown {
  if (Array.isArray(data)) return change(data)
  const entries = Object.entries(toRecord(data))
  return Object.fromEntries(
    entries.map(([name, value]) => [name, Array.isArray(value) ? change(value) : value]),
  )
}

function createReplyEnvelope(request: ApiRequest, records: SampleRecords, rules: FaultRule[]) {
  const hasRule = (kind: FaultRule['answer']) => rules.some((rule) => rule.answer === kind)
  /** Without an ID number, returns the message if the whole request is to be refused. */
  const getRefusalMessage = (certNumId?: string) => {
    const rule = rules.find((one) => one.answer === 'refuse' && one.certNumId === certNumId)
    return rule && (rule.msg ?? '平台拒绝了这次请求')
  }
  try {
    const refusalMessage = getRefusalMessage()
    if (refusalMessage) throw new RequestError(500, refusalMessage)
    const effectiveRequest = hasRule('repeat')
      ? { ...request, body: { ...request.body, current: 1 } }
      : request
    let data = answerRequest(effectiveRequest, records, getRefusalMessage)
    if (hasRule('fewer')) data = changeLists(data, removeFirstMembers)
    if (hasRule('shuffle')) data = changeLists(data, (list) => list.toReversed())
    if (hasRule('no-grid')) data = changeLists(data, omitSomeGrids)
    if (hasRule('null')) data = changeLists(data, insertNull)
    return { code: 200, success: true, msg: '操作成功', data }
  } catch (error) {
    if (!(error instanceof RequestError)) throw error
    return { code: error.code, success: false, msg: error.message, data: null }
  }
}
