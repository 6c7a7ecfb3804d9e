/** What the server holds while it runs: the made-up records, and what was uploaded since. */
import { createSampleRecords, type Entry, type SampleSize } from './data'
import { createServerId } from './data/chance'
import type { Resident } from './data/people'
import type { JsonRecord } from './values'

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
export type SampleRecordKind = (typeof KINDS)[number]

export class SampleRecords {
  readonly people: Resident[]
  private readonly kinds: Record<SampleRecordKind, Map<string, Entry>>
  /** Devices may still know identifiers that an earlier run gave: this one gives others. */
  private readonly started = Date.now()
  private received = 0
  /** Devices ask for a kind page by page, and gathering it takes longer than writing a page. */
  private gathered: Partial<Record<SampleRecordKind, { hasTwins: boolean; entries: Entry[] }>> = {}
  /** Whether `isTwin` records are there. */
  hasTwins = false
  /** Under which the sample is reached. */
  address = ''
  /** The text of a list. */
  templates = '[]'

  constructor(size: SampleSize) {
    const { people, records } = createSampleRecords(size)
    this.people = people
    const given: Partial<Record<SampleRecordKind, Entry[]>> = records
    this.kinds = Object.fromEntries(
      KINDS.map((kind) => [kind, new Map((given[kind] ?? []).map((entry) => [entry.id, entry]))]),
    ) as Record<SampleRecordKind, Map<string, Entry>>
  }

  /** In the order in which they came. */
  all(kind: SampleRecordKind): Entry[] {
    const { hasTwins } = this
    const known = this.gathered[kind]
    if (known?.hasTwins === hasTwins) return known.entries
    const entries = [...this.kinds[kind].values()].filter(({ isTwin }) => !isTwin || hasTwins)
    this.gathered[kind] = { hasTwins, entries }
    return entries
  }

  get(kind: SampleRecordKind, id: string): Entry | undefined {
    return this.kinds[kind].get(id)
  }

  of(kind: SampleRecordKind, certNumId: string): Entry[] {
    return this.all(kind).filter((entry) => entry.certNumId === certNumId)
  }

  /** For tests: the records of a kind, all or a resident's. */
  find(name: string | undefined, certNumId?: string): JsonRecord[] {
    const kind = KINDS.find((one) => one === name)
    if (!kind) throw new Error(`kind is one of ${KINDS.join(', ')}`)
    return (certNumId ? this.of(kind, certNumId) : this.all(kind)).map((entry) => entry.read())
  }

  put(kind: SampleRecordKind, id: string, certNumId: string, record: JsonRecord, sentAs = ''): void {
    delete this.gathered[kind]
    this.kinds[kind].set(id, { id, certNumId, sentAs, read: () => record })
  }

  newId(): string {
    return createServerId(`received ${this.started} ${++this.received}`)
  }
}
