/** What goes wrong on request: tests put rules in, and the requests that match them fail as the rules say. */
import type { ApiRequest } from './requests'

const ANSWERS = {
  late: 'answers after `ms`',
  refuse: 'says no with `msg`; with `certNumId` only to that resident’s record in an upload',
  drop: 'breaks the connection and does nothing',
  lose: 'does what was asked, then breaks the connection',
  rubbish: 'sends a page instead of JSON',
  status: 'sends the HTTP status `status`',
  reply: 'sends `body` as it stands',
  shuffle: 'gives the results of an upload in another order',
  fewer: 'forgets a member of each household that is uploaded',
  null: 'puts a null among the records',
  'no-grid': 'leaves the grid out of some records',
  repeat: 'sends the first page, whatever page is asked for',
  twins: 'has, for every path, second households of a head and second personal contracts of a day',
}

export interface FaultRule {
  /** A part of the request's address: "app/down/sys/baseInfoData". */
  path: string
  answer: keyof typeof ANSWERS
  /** Only this page of a download. */
  page?: number
  /** How often; always when left out. */
  times?: number
  ms?: number
  status?: number
  msg?: string
  certNumId?: string
  body?: unknown
}

/** What servers do every day: these hold in every test. */
const USUAL: readonly FaultRule[] = [
  { path: 'app/down/', answer: 'null' },
  { path: 'app/down/sys/followUpData', answer: 'no-grid' },
  { path: 'app/down/sys/commonFollowUpData', answer: 'no-grid' },
  { path: '', answer: 'twins' },
]

function isRule(value: object): value is FaultRule {
  return 'path' in value && 'answer' in value && String(value.answer) in ANSWERS
}

export class Faults {
  private rules = [...USUAL]

  add(rule: object): void {
    if (!isRule(rule)) {
      const answers = Object.entries(ANSWERS).map(([answer, meaning]) => `${answer}: ${meaning}`)
      throw new Error(`A rule has a path and one of these answers:\n${answers.join('\n')}`)
    }
    this.rules.push({ ...rule })
  }

  has(answer: FaultRule['answer']): boolean {
    return this.rules.some((rule) => rule.answer === answer)
  }

  clear(): void {
    this.rules = [...USUAL]
  }

  /** Not even what servers usually do. */
  clearAll(): void {
    this.rules = []
  }

  /** The rules for a call; each of them has one time less afterwards. */
  take({ path, body }: ApiRequest): FaultRule[] {
    const matching = this.rules.filter(
      (rule) => path.includes(rule.path) && (rule.page ?? body.current) === body.current && rule.times !== 0,
    )
    for (const rule of matching) if (rule.times) rule.times--
    return matching
  }
}
