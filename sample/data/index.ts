/** Creates all records that the server has at its start. */
import { type JsonRecord, omitKeys } from '../values'
import { createArchive, getArchiveId } from './archive'
import { createPersonalContracts } from './contracts'
import { createDiabetesVisit } from './diabetes'
import { createFamilyFile } from './family-file'
import { createGeneralVisit } from './general-visit'
import { createHypertensionVisit } from './hypertension'
import { createRandom } from './random'
import { createHouseholds, type Household, type Resident } from './residents'
import { createVisits, getFollowUpId, type Visit } from './visits'

export type SampleSize = 'usual' | 'large'

/** Intervals are in days. The large set has 50,000 visits, so its patients are visited more often than real ones. */
const SAMPLE_SIZES: Record<SampleSize, { residentCount: number; patientVisitInterval: number }> = {
  usual: { residentCount: 300, patientVisitInterval: 91 },
  large: { residentCount: 5000, patientVisitInterval: 24 },
}

/** A record whose content is created only when it is read. All contents of the large set wouldn't fit into memory. */
export interface SampleEntry {
  id: string
  /** The resident's ID number. For a household, that of its head. */
  certNumId: string
  /** A head's second household, or a second contract of the same day. Included only while the rule "twins" applies. */
  isTwin?: boolean
  /** The identifier that the device sent before the server assigned one. */
  sentAs?: string
  read(): JsonRecord
}

/** Removes keys from some records, as if an older program had created them. */
function omitSomeKeys(record: JsonRecord, seed: string): JsonRecord {
  const { happens } = createRandom(`gaps ${seed}`)
  const omittedKeys = ['sex', 'specPopClass', 'createTime', 'versionNo', 'examNum', 'remark']
  return happens(0.05) ? omitKeys(record, ...omittedKeys) : record
}

function createHouseholdEntry(household: Household, isTwin = false): SampleEntry {
  const familyFile = createFamilyFile(household)
  return { id: familyFile.id, certNumId: familyFile.headCertNum, isTwin, read: () => familyFile }
}

/** Creates a second household, in which the head used to live alone. The server keeps both. */
const createFormerHousehold = ({ houseNum, members: [head] }: Household): Household => ({
  houseNum: `${houseNum.slice(0, -5)}9${houseNum.slice(-4)}`,
  members: [head],
})

export function createSampleRecords(size: SampleSize) {
  const { residentCount, patientVisitInterval } = SAMPLE_SIZES[size]
  const households = createHouseholds(residentCount)
  const residents = households.flatMap(({ members }) => members)
  const hasChronicDisease = ({ diseases }: Resident) => !!(diseases.hypertension || diseases.diabetes)

  const createVisitEntries = (
    kind: string,
    visitedResidents: Resident[],
    intervalDays: number,
    createRecord: (resident: Resident, visit: Visit) => JsonRecord,
  ) =>
    visitedResidents.flatMap((resident) =>
      createVisits(resident, kind, intervalDays).map(
        (visit): SampleEntry => ({
          id: getFollowUpId(visit),
          certNumId: resident.certNumId,
          read: () => omitSomeKeys(createRecord(resident, visit), visit.seed),
        }),
      ),
    )

  const records = {
    archive: households.flatMap((household) =>
      household.members.map(
        (resident): SampleEntry => ({
          id: getArchiveId(resident),
          certNumId: resident.certNumId,
          read: () => omitSomeKeys(createArchive(resident, household), resident.certNumId),
        }),
      ),
    ),
    family: [
      ...households.map((household) => createHouseholdEntry(household)),
      ...households
        .filter((_, i) => i % 12 === 5)
        .map((household) => createHouseholdEntry(createFormerHousehold(household), true)),
    ],
    hypertension: createVisitEntries(
      'hypertension',
      residents.filter(({ diseases }) => diseases.hypertension),
      patientVisitInterval,
      createHypertensionVisit,
    ),
    diabetes: createVisitEntries(
      'diabetes',
      residents.filter(({ diseases }) => diseases.diabetes),
      patientVisitInterval,
      createDiabetesVisit,
    ),
    general: createVisitEntries(
      'general',
      residents.filter((resident) => resident.age >= 35 && !hasChronicDisease(resident)),
      182,
      createGeneralVisit,
    ),
    contract: residents
      .filter((resident) => resident.age >= 65 || hasChronicDisease(resident))
      .flatMap(createPersonalContracts)
      .map((contract): SampleEntry => {
        const { id, certNumId, no } = contract
        return { id, certNumId, isTwin: no.endsWith('B'), read: () => contract }
      }),
  }
  return { residents, records }
}
