/** Everything that the server holds when it starts. */
import { type JsonRecord, omitKeys } from '../values'
import { createArchive, getArchiveId } from './archive'
import { createRandom } from './chance'
import { createPersonalContracts } from './contracts'
import { diabetesVisit } from './diabetes'
import { familyFile } from './family-file'
import { generalVisit } from './general-visit'
import { hypertensionVisit } from './hypertension'
import { createHouseholds, type Household, type Resident } from './people'
import { createVisits, getFollowUpId, type Visit } from './visits'

export type SampleSize = 'usual' | 'large'

/** The patients of the large set are seen far more often than in life: it is there for its 50,000 visits. */
const SIZES: Record<SampleSize, { residents: number; patientEveryDays: number }> = {
  usual: { residents: 300, patientEveryDays: 91 },
  large: { residents: 5000, patientEveryDays: 24 },
}

/** A record is written out when somebody asks for it: all of the large set at once would fill the memory. */
export interface Entry {
  id: string
  /** The ID number of the resident, for a household that of its head. */
  certNumId: string
  /** A second household of its head, a second contract of its day: there only on request (faults.ts). */
  isTwin?: boolean
  /** What the device called it before it had one of the server's identifiers. */
  sentAs?: string
  read(): JsonRecord
}

/** Records from older programs lack what those didn't know. */
function withGaps(record: JsonRecord, seed: string): JsonRecord {
  const { happens } = createRandom(`gaps ${seed}`)
  const unknown = ['sex', 'specPopClass', 'createTime', 'versionNo', 'examNum', 'remark']
  return happens(0.05) ? omitKeys(record, ...unknown) : record
}

function familyEntry(household: Household, isTwin = false): Entry {
  const family = familyFile(household)
  return { id: family.id, certNumId: family.headCertNum, isTwin, read: () => family }
}

/** Where the head lived alone before: the server keeps that household, too. */
const formerHome = ({ houseNum, members: [head] }: Household): Household => ({
  houseNum: `${houseNum.slice(0, -5)}9${houseNum.slice(-4)}`,
  members: [head],
})

export function createSampleRecords(size: SampleSize) {
  const { residents, patientEveryDays } = SIZES[size]
  const households = createHouseholds(residents)
  const people = households.flatMap(({ members }) => members)
  const ill = ({ diseases }: Resident) => !!(diseases.hypertension || diseases.diabetes)

  const visits = (
    kind: string,
    whose: Resident[],
    everyDays: number,
    write: (person: Resident, visit: Visit) => JsonRecord,
  ) =>
    whose.flatMap((person) =>
      createVisits(person, kind, everyDays).map(
        (visit): Entry => ({
          id: getFollowUpId(visit),
          certNumId: person.certNumId,
          read: () => withGaps(write(person, visit), visit.seed),
        }),
      ),
    )

  const records = {
    archive: households.flatMap((household) =>
      household.members.map(
        (person): Entry => ({
          id: getArchiveId(person),
          certNumId: person.certNumId,
          read: () => withGaps(createArchive(person, household), person.certNumId),
        }),
      ),
    ),
    family: [
      ...households.map((household) => familyEntry(household)),
      ...households
        .filter((_, i) => i % 12 === 5)
        .map((household) => familyEntry(formerHome(household), true)),
    ],
    hypertension: visits(
      'hypertension',
      people.filter(({ diseases }) => diseases.hypertension),
      patientEveryDays,
      hypertensionVisit,
    ),
    diabetes: visits(
      'diabetes',
      people.filter(({ diseases }) => diseases.diabetes),
      patientEveryDays,
      diabetesVisit,
    ),
    general: visits(
      'general',
      people.filter((person) => person.age >= 35 && !ill(person)),
      182,
      generalVisit,
    ),
    contract: people
      .filter((person) => person.age >= 65 || ill(person))
      .flatMap(createPersonalContracts)
      .map((contract): Entry => {
        const { id, certNumId, no } = contract
        return { id, certNumId, isTwin: no.endsWith('B'), read: () => contract }
      }),
  }
  return { people, records }
}
