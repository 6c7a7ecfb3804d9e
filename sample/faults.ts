/** Simulates faults. Tests add rules, and matching requests fail accordingly. */
import type { ApiRequest } from './requests'

const FAULT_DESCRIPTIONS = {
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
  /** Part of the request's path, such as "app/down/sys/baseInfoData". */
  path: string
  answer: keyof typeof FAULT_DESCRIPTIONS
  /** Limits the rule to this page of a download. */
  page?: number
  /** Number of requests to which the rule applies. Without it, the rule applies to all. */
  times?: number
  ms?: number
  status?: number
  msg?: string
  certNumId?: string
  body?: unknown
}

/** Everyday peculiarities of real servers. They apply in every test that doesn't remove them. */
const DEFAULT_RULES: readonly FaultRule[] = [
  { path: 'app/down/', answer: 'null' },
  { path: 'app/down/sys/followUpData', answer: 'no-grid' },
  { path: 'app/down/sys/commonFollowUpData', answer: 'no-grid' },
  { path: '', answer: 'twins' },
]

function isFaultRule(value: object): value is FaultRule {
  return 'path' in value && 'answer' in value && String(value.answer) in FAULT_DESCRIPTIONS
}

export class Faults {
  private rules = [...DEFAULT_RULES]

  add(rule: object): void {
    if (!isFaultRule(rule)) {
      const answerDescriptions = Object.entries(FAULT_DESCRIPTIONS).map(
        ([answer, meaning]) => `${answer}: ${meaning}`,
      )
      throw new Error(`A rule has a path and one of these answers:\n${answerDescriptions.join('\n')}`)
    }
    this.rules.push({ ...rule })
  }

  has(answer: FaultRule['answer']): boolean {
    return this.rules.some((rule) => rule.answer === answer)
  }

  clear(): void {
    this.rules = [...DEFAULT_RULES]
  }

  /** Removes all rules, including the default ones. */
  clearAll(): void {
    this.rules = []
  }

  /** Returns the rules that match a request, and counts down their remaining uses. */
  take({ path, body }: ApiRequest): FaultRule[] {
    const matchingRules = this.rules.filter(
      (rule) => path.includes(rule.path) && (rule.page ?? body.current) === body.current && rule.times !== 0,
    )
    for (const rule of matchingRules) if (rule.times) rule.times--
    return matchingRules
  }
}
