/** Everything that the platform holds when it starts. */
import { archive, archiveId } from './archive'
import { personalContracts } from './contracts'
import { diabetesVisit } from './diabetes'
import { familyFile } from './family-file'
import { generalVisit } from './general-visit'
import { hypertensionVisit } from './hypertension'
import { makeHouseholds, type Person } from './people'
import { followUpId, type Visit, visitsOf } from './visits'

export type Size = 'usual' | 'large'

/** The patients of the large set are seen far more often than in life: it is there for its 50,000 visits. */
const SIZES: Record<Size, { residents: number; patientEveryDays: number }> = {
  usual: { residents: 300, patientEveryDays: 91 },
  large: { residents: 5000, patientEveryDays: 24 },
}

export type Form = Record<string, unknown>

/** A record is written out when somebody asks for it: all of the large set at once would fill the memory. */
export interface Entry {
  id: string
  /** The ID number of the resident, for a household that of its head. */
  certNumId: string
  read(): Form
}

export function makeRecords(size: Size) {
  const { residents, patientEveryDays } = SIZES[size]
  const households = makeHouseholds(residents)
  const people = households.flatMap(({ members }) => members)
  const ill = ({ diseases }: Person) => !!(diseases.hypertension || diseases.diabetes)

  const visits = (
    kind: string,
    whose: Person[],
    everyDays: number,
    write: (person: Person, visit: Visit) => Form,
  ) =>
    whose.flatMap((person) =>
      visitsOf(person, kind, everyDays).map(
        (visit): Entry => ({
          id: followUpId(visit),
          certNumId: person.certNumId,
          read: () => write(person, visit),
        }),
      ),
    )

  const records = {
    archive: households.flatMap((household) =>
      household.members.map(
        (person): Entry => ({
          id: archiveId(person),
          certNumId: person.certNumId,
          read: () => archive(person, household),
        }),
      ),
    ),
    family: households.map((household): Entry => {
      const family = familyFile(household)
      return { id: family.id, certNumId: family.headCertNum, read: () => family }
    }),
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
      .flatMap(personalContracts)
      .map((contract): Entry => ({ id: contract.id, certNumId: contract.certNumId, read: () => contract })),
  }
  return { people, records }
}
