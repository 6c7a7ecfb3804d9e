import { setTimeout } from 'node:timers/promises'
import { toJson } from './exact-json'
import type { Rule } from './faults'
import { answer, type Call } from './platform'
import type { Records } from './records'
import { Refusal } from './refusal'

export interface Reply {
  status: number
  body: string
}

/** Answers a device's call as far as the rules let it; nothing when the connection shall break. */
export async function answerDisturbed(
  call: Call,
  records: Records,
  rules: Rule[],
): Promise<Reply | undefined> {
  const find = (kind: Rule['answer']) => rules.find((rule) => rule.answer === kind)

  const late = find('late')
  if (late) await setTimeout(late.ms ?? 3000, undefined, { ref: false })
  if (find('drop')) return undefined
  if (find('rubbish')) return { status: 200, body: '<html><body>系统维护中</body></html>' }
  const status = find('status')
  if (status) return { status: status.status ?? 500, body: '' }
  const reply = find('reply')
  if (reply) return { status: 200, body: toJson(reply.body) }

  const envelope = answerCall(call, records, rules)
  return find('lose') ? undefined : { status: 200, body: toJson(envelope) }
}

function answerCall(call: Call, records: Records, rules: Rule[]) {
  const refusal = (certNumId?: string) => {
    const rule = rules.find((one) => one.answer === 'refuse' && one.certNumId === certNumId)
    return rule && (rule.msg ?? '平台拒绝了这次请求')
  }
  try {
    const refused = refusal()
    if (refused) throw new Refusal(500, refused)
    const data = answer(call, records, refusal)
    const shuffle = Array.isArray(data) && rules.some((rule) => rule.answer === 'shuffle')
    return { code: 200, success: true, msg: '操作成功', data: shuffle ? data.toReversed() : data }
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    return { code: error.code, success: false, msg: error.message, data: null }
  }
}
