/**
 * Finds and corrects the names in a record: those of the resident, the members of a household and the signers of
 * contracts.
 */
import { normalizeIdNumber } from '@/common/id-card'
import { normalizeName, safeParse } from '@/common/text'
import { isRecord } from '@/common/values'
import { platform } from '@/platform'

/** Maps the key of each name to that of its ID number. */
const ID_NUMBER_KEY_BY_NAME_KEY = { residentName: 'certNumId', headResidentName: 'headCertNum' } as const

export interface NamedPerson {
  certNumId: unknown
  name: unknown
}

/** Returns all people in a record that have an ID number. */
export function findPeople(value: unknown): NamedPerson[] {
  if (Array.isArray(value)) return value.flatMap(findPeople)
  if (!isRecord(value)) return []
  const peopleAtTopLevel = Object.entries(ID_NUMBER_KEY_BY_NAME_KEY).flatMap(([key, idNumberKey]) =>
    value[idNumberKey] ? [{ certNumId: value[idNumberKey], name: value[key] }] : [],
  )
  return [...peopleAtTopLevel, ...Object.values(value).flatMap(findPeople)]
}

/** Replaces names for which `findCorrectName` returns another one. */
export function replaceNames<Value>(value: Value, findCorrectName: (person: NamedPerson) => unknown): Value {
  const getCurrentName = (person: NamedPerson) => findCorrectName(person) || person.name
  const people = findPeople(value)
  if (people.every((person) => getCurrentName(person) === person.name)) return value

  /**
   * Replaces a name in a contract line, which has no ID number. Keeps a name that several people in the record have,
   * because it can't be known who is meant.
   */
  function replaceNameWithoutIdNumber(name: unknown): unknown {
    const currentNames = new Set(people.filter((person) => person.name === name).map(getCurrentName))
    return currentNames.size === 1 ? [...currentNames][0] : name
  }

  function replaceNamesIn(part: unknown): unknown {
    if (Array.isArray(part)) return part.map(replaceNamesIn)
    if (!isRecord(part)) return part
    const replacements = Object.entries(ID_NUMBER_KEY_BY_NAME_KEY).flatMap(([key, idNumberKey]) => {
      if (!(key in part)) return []
      const [certNumId, name] = [part[idNumberKey], part[key]]
      return [
        [
          key,
          name,
          certNumId ? getCurrentName({ certNumId, name }) : replaceNameWithoutIdNumber(name),
        ] as const,
      ]
    })
    // Other keys can repeat the name, such as that of the signer in a contract.
    const findReplacement = (text: unknown) => replacements.find(([, name]) => name && name === text)?.[2]
    return {
      ...Object.fromEntries(
        Object.entries(part).map(([key, member]) => [key, findReplacement(member) ?? replaceNamesIn(member)]),
      ),
      ...Object.fromEntries(replacements.map(([key, , name]) => [key, name])),
    }
  }

  return replaceNamesIn(value) as Value
}

const CORRECTED_NAMES_KEY = 'correctedNames'

/** Current and former names by ID number. */
type CorrectedNames = Record<string, { now: string; former: string[] } | undefined>

let correctedNamesCache: { stored?: unknown; names: CorrectedNames } = { names: {} }

/** Parses the names only after a change, because a download needs them for tens of thousands of records. */
function readCorrectedNames(): CorrectedNames {
  const storedNames = platform.storage.get(CORRECTED_NAMES_KEY)
  if (storedNames !== correctedNamesCache.stored)
    correctedNamesCache = { stored: storedNames, names: safeParse<CorrectedNames>(storedNames) }
  return correctedNamesCache.names
}

/** Stores the former name of a resident, so that `withCurrentNames` can replace it in downloaded records. */
export function saveCorrectedName(certNumId: unknown, formerName: string, currentName: string): void {
  const correctedNames = readCorrectedNames()
  const idNumber = normalizeIdNumber(certNumId)
  const formerNames = correctedNames[idNumber]?.former ?? []
  const updatedNames = {
    ...correctedNames,
    [idNumber]: { now: currentName, former: [...new Set([...formerNames, formerName])] },
  }
  platform.storage.set(CORRECTED_NAMES_KEY, JSON.stringify(updatedNames))
}

/**
 * Replaces former names in a downloaded record. The server corrects a name only in the archive, and not in other
 * records.
 */
export function withCurrentNames<Value>(value: Value): Value {
  const correctedNames = readCorrectedNames()
  if (!Object.keys(correctedNames).length) return value
  return replaceNames(value, ({ certNumId, name }) => {
    const correction = correctedNames[normalizeIdNumber(certNumId)]
    return correction?.former.some((one) => normalizeName(one) === normalizeName(name)) && correction.now
  })
}
