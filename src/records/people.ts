/** Whom a record names: the resident, the head of a household, its members, whoever has signed. */
import { normalizeIdNumber } from '@/common/id-card'
import { normalizeName, safeParse } from '@/common/text'
import { isRecord } from '@/common/values'
import { platform } from '@/platform'

/** The ID number, where there is one, stands beside the name. */
const NUMBER_OF = { residentName: 'certNumId', headResidentName: 'headCertNum' } as const

export interface NamedPerson {
  certNumId: unknown
  name: unknown
}

/** Those with an ID number. */
export function findPeople(value: unknown): NamedPerson[] {
  if (Array.isArray(value)) return value.flatMap(findPeople)
  if (!isRecord(value)) return []
  const own = Object.entries(NUMBER_OF).flatMap(([key, number]) =>
    value[number] ? [{ certNumId: value[number], name: value[key] }] : [],
  )
  return [...own, ...Object.values(value).flatMap(findPeople)]
}

/** The same with the names that `nameOf` knows better. */
export function replaceNames<Value>(value: Value, nameOf: (person: NamedPerson) => unknown): Value {
  const known = (person: NamedPerson) => nameOf(person) || person.name
  const people = findPeople(value)
  if (people.every((person) => known(person) === person.name)) return value

  /** The lines of a contract have no ID number. Of two members of one name nobody knows whose they are. */
  function nameAlone(name: unknown): unknown {
    const names = new Set(people.filter((person) => person.name === name).map(known))
    return names.size === 1 ? [...names][0] : name
  }

  function rename(part: unknown): unknown {
    if (Array.isArray(part)) return part.map(rename)
    if (!isRecord(part)) return part
    const names = Object.entries(NUMBER_OF).flatMap(([key, number]) => {
      if (!(key in part)) return []
      const [certNumId, name] = [part[number], part[key]]
      return [[key, name, certNumId ? known({ certNumId, name }) : nameAlone(name)] as const]
    })
    // Who confirms a contract for themselves stands there twice.
    const nameLike = (one: unknown) => names.find(([, name]) => name && name === one)?.[2]
    return {
      ...Object.fromEntries(Object.entries(part).map(([key, one]) => [key, nameLike(one) ?? rename(one)])),
      ...Object.fromEntries(names.map(([key, , name]) => [key, name])),
    }
  }

  return rename(value) as Value
}

const KEY = 'correctedNames'

/** By ID number. */
type CorrectedNames = Record<string, { now: string; former: string[] } | undefined>

let latest: { stored?: unknown; names: CorrectedNames } = { names: {} }

/** A download asks for them with each of tens of thousands of records, so they are read only when they have changed. */
function correctedNames(): CorrectedNames {
  const stored = platform.storage.get(KEY)
  if (stored !== latest.stored) latest = { stored, names: safeParse<CorrectedNames>(stored) }
  return latest.names
}

/** Once an archive has another name. */
export function saveCorrectedName(certNumId: unknown, former: string, now: string): void {
  const names = correctedNames()
  const number = normalizeIdNumber(certNumId)
  const known = names[number]?.former ?? []
  const corrected = { ...names, [number]: { now, former: [...new Set([...known, former])] } }
  platform.storage.set(KEY, JSON.stringify(corrected))
}

/** Beside the archive the server keeps the former name in whatever was uploaded before. */
export function withCurrentNames<Value>(value: Value): Value {
  const names = correctedNames()
  if (!Object.keys(names).length) return value
  return replaceNames(value, ({ certNumId, name }) => {
    const corrected = names[normalizeIdNumber(certNumId)]
    return corrected?.former.some((one) => normalizeName(one) === normalizeName(name)) && corrected.now
  })
}
