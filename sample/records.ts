/** What the server holds while it runs: the made-up records, and what was uploaded since. */
import { type Entry, makeRecords, type Size } from './data'
import { serverId } from './data/chance'
import type { Person } from './data/people'
import type { Form } from './values'

const KINDS = [
  'archive',
  'family',
  'hypertension',
  'diabetes',
  'general',
  'contract',
  'copd',
  'copdActive',
  'copdScreening',
  'hypertensionArchive',
  'diabetesArchive',
  'copdArchive',
  'checkup',
  'constitution',
  'urineTest',
  'ecg',
  'dietary',
  'order',
] as const
export type Kind = (typeof KINDS)[number]

export class Records {
  readonly people: Person[]
  private readonly kinds: Record<Kind, Map<string, Entry>>
  /** Devices may still know identifiers that an earlier run gave: this one gives others. */
  private readonly started = Date.now()
  private received = 0
  /** Devices ask for a kind page by page, and gathering it takes longer than writing a page. */
  private gathered: Partial<Record<Kind, { hasTwins: boolean; entries: Entry[] }>> = {}
  /** Whether `isTwin` records are there. */
  hasTwins = false
  /** Under which the sample is reached. */
  address = ''
  /** The text of a list. */
  templates = '[]'

  constructor(size: Size) {
    const { people, records } = makeRecords(size)
    this.people = people
    const given: Partial<Record<Kind, Entry[]>> = records
    this.kinds = Object.fromEntries(
      KINDS.map((kind) => [kind, new Map((given[kind] ?? []).map((entry) => [entry.id, entry]))]),
    ) as Record<Kind, Map<string, Entry>>
  }

  /** In the order in which they came. */
  all(kind: Kind): Entry[] {
    const { hasTwins } = this
    const known = this.gathered[kind]
    if (known?.hasTwins === hasTwins) return known.entries
    const entries = [...this.kinds[kind].values()].filter(({ isTwin }) => !isTwin || hasTwins)
    this.gathered[kind] = { hasTwins, entries }
    return entries
  }

  get(kind: Kind, id: string): Entry | undefined {
    return this.kinds[kind].get(id)
  }

  of(kind: Kind, certNumId: string): Entry[] {
    return this.all(kind).filter((entry) => entry.certNumId === certNumId)
  }

  /** For tests: the records of a kind, all or a resident's. */
  find(name: string | undefined, certNumId?: string): Form[] {
    const kind = KINDS.find((one) => one === name)
    if (!kind) throw new Error(`kind is one of ${KINDS.join(', ')}`)
    return (certNumId ? this.of(kind, certNumId) : this.all(kind)).map((entry) => entry.read())
  }

  put(kind: Kind, id: string, certNumId: string, record: Form, sentAs = ''): void {
    delete this.gathered[kind]
    this.kinds[kind].set(id, { id, certNumId, sentAs, read: () => record })
  }

  newId(): string {
    return serverId(`received ${this.started} ${++this.received}`)
  }
}
