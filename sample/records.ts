/** Stores the made-up records and all uploads while the server runs. */
import { createSampleRecords, type SampleEntry, type SampleSize } from './data'
import { createServerId } from './data/random'
import type { Resident } from './data/residents'
import type { JsonRecord } from './values'

const SAMPLE_RECORD_KINDS = [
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
export type SampleRecordKind = (typeof SAMPLE_RECORD_KINDS)[number]

export class SampleRecords {
  readonly residents: Resident[]
  private readonly kinds: Record<SampleRecordKind, Map<string, SampleEntry>>
  /** Makes new identifiers differ from those of earlier runs, which devices may still have. */
  private readonly started = Date.now()
  private received = 0
  /** Caches the list of each kind, because devices request it page by page. */
  private gathered: Partial<Record<SampleRecordKind, { hasTwins: boolean; entries: SampleEntry[] }>> = {}
  /** Whether lists include the records with `isTwin`. */
  hasTwins = false
  /** The sample server's own URL. */
  address = ''
  /** The doctors' questionnaire templates, as a JSON list. */
  templates = '[]'

  constructor(size: SampleSize) {
    const { residents, records } = createSampleRecords(size)
    this.residents = residents
    const initialRecords: Partial<Record<SampleRecordKind, SampleEntry[]>> = records
    this.kinds = Object.fromEntries(
      SAMPLE_RECORD_KINDS.map((kind) => [
        kind,
        new Map((initialRecords[kind] ?? []).map((entry) => [entry.id, entry])),
      ]),
    ) as Record<SampleRecordKind, Map<string, SampleEntry>>
  }

  /** Returns all records of a kind, the oldest first. */
  all(kind: SampleRecordKind): SampleEntry[] {
    const { hasTwins } = this
    const cachedList = this.gathered[kind]
    if (cachedList?.hasTwins === hasTwins) return cachedList.entries
    const entries = [...this.kinds[kind].values()].filter(({ isTwin }) => !isTwin || hasTwins)
    this.gathered[kind] = { hasTwins, entries }
    return entries
  }

  get(kind: SampleRecordKind, id: string): SampleEntry | undefined {
    return this.kinds[kind].get(id)
  }

  of(kind: SampleRecordKind, certNumId: string): SampleEntry[] {
    return this.all(kind).filter((entry) => entry.certNumId === certNumId)
  }

  /** Returns all records of a kind, or those of one resident. For tests. */
  find(name: string | undefined, certNumId?: string): JsonRecord[] {
    const kind = SAMPLE_RECORD_KINDS.find((one) => one === name)
    if (!kind) throw new Error(`kind is one of ${SAMPLE_RECORD_KINDS.join(', ')}`)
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
