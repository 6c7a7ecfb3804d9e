/** Resident ID numbers: 18 characters with region, birth date, sequence and a check character (GB 11643). */

const PROVINCE_CODES = [
  '11 12 13 14 15 21 22 23 31 32 33 34 35 36 37 41 42 43 44 45 46 50 51 52 53 54 61 62 63 64 65 71 81 82 91',
].flatMap((codes) => codes.split(' '))

const DIGIT_WEIGHTS = [7, 9, 10, 5, 8, 4, 2, 1, 6, 3, 7, 9, 10, 5, 8, 4, 2]
const CHECK_CHARACTER_BY_REMAINDER = '10X98765432'
const MAX_RESIDENT_AGE = 100

const getBirthDateParts = (idCard: string) =>
  [Number(idCard.slice(6, 10)), Number(idCard.slice(10, 12)), Number(idCard.slice(12, 14))] as const

export const isRightIdCardLength = (idCard: string): boolean => /^\d{17}[\dXx]$/.test(idCard)

/**
 * Removes whitespace and invisible characters from a typed ID number, and converts full-width digits. Returns other
 * texts, such as names, unchanged.
 */
export function cleanTypedIdNumber(typed: string): string {
  const number = typed.normalize('NFKC').replace(/[\s\p{Cf}]/gu, '')
  return /^\d+X?$/i.test(number) ? number : typed
}

/** Converts an ID number for comparing: its last character can be "x" or "X". */
export const normalizeIdNumber = (certNumId: unknown): string =>
  String(certNumId ?? '')
    .trim()
    .toUpperCase()

/** Returns false for two empty numbers, because they don't identify a resident. */
export const isSameIdNumber = (first: unknown, second: unknown): boolean =>
  normalizeIdNumber(first) !== '' && normalizeIdNumber(first) === normalizeIdNumber(second)

/** Whether the texts are equal except for a few typos: wrong, missing or additional characters. */
export function isEqualExceptTypos(first: string, second: string, maxTypos = 2): boolean {
  if (first === second) return true
  if (!maxTypos) return false
  let commonPrefixLength = 0
  while (first[commonPrefixLength] === second[commonPrefixLength]) commonPrefixLength++
  const [firstRest, secondRest] = [first.slice(commonPrefixLength), second.slice(commonPrefixLength)]
  const [firstAfterTypo, secondAfterTypo] = [firstRest.slice(1), secondRest.slice(1)]
  return (
    isEqualExceptTypos(firstAfterTypo, secondAfterTypo, maxTypos - 1) ||
    isEqualExceptTypos(firstAfterTypo, secondRest, maxTypos - 1) ||
    isEqualExceptTypos(firstRest, secondAfterTypo, maxTypos - 1)
  )
}

export const checkProvince = (idCard: string, codes: readonly string[] = PROVINCE_CODES): boolean =>
  codes.includes(idCard.slice(0, 2))

/** Compares `date` with the values from which it was created, because `Date` turns 30 February into a day in March. */
export function verifyBirthday(year: number, month: number, day: number, date: Date): boolean {
  const now = new Date()
  return (
    date.getFullYear() === year &&
    date.getMonth() + 1 === month &&
    date.getDate() === day &&
    date <= now &&
    now.getFullYear() - year <= MAX_RESIDENT_AGE
  )
}

export function checkBirthday(idCard: string): boolean {
  const [year, month, day] = getBirthDateParts(idCard)
  return verifyBirthday(year, month, day, new Date(year, month - 1, day))
}

export function checkParity(idCard: string): boolean {
  const sum = DIGIT_WEIGHTS.reduce((total, weight, i) => total + weight * Number(idCard[i]), 0)
  return CHECK_CHARACTER_BY_REMAINDER[sum % 11] === idCard[17]?.toUpperCase()
}

export const validIdCard = (idCard: unknown): idCard is string =>
  typeof idCard === 'string' &&
  isRightIdCardLength(idCard) &&
  checkProvince(idCard) &&
  checkBirthday(idCard) &&
  checkParity(idCard)

export interface IdCardInfo {
  /** YYYY-MM-DD */
  birthDate: string
  /** "1" male, "2" female */
  sex: '1' | '2'
  age: number
}

/**
 * Returns the birth date, sex or age from an ID number, or all of them for "info". Returns an empty text if the number
 * is invalid.
 */
export function getAnalysisIdCard<K extends keyof IdCardInfo>(idCard: unknown, kind: K): IdCardInfo[K] | ''
export function getAnalysisIdCard(idCard: unknown, kind: 'info'): IdCardInfo | ''
export function getAnalysisIdCard(idCard?: unknown): string
export function getAnalysisIdCard(idCard: unknown = '', kind: keyof IdCardInfo | 'info' = 'birthDate') {
  if (!validIdCard(idCard)) return ''
  const [year, month, day] = getBirthDateParts(idCard)
  const now = new Date()
  const isBeforeBirthday = month > now.getMonth() + 1 || (month === now.getMonth() + 1 && day > now.getDate())
  const info: IdCardInfo = {
    birthDate: `${idCard.slice(6, 10)}-${idCard.slice(10, 12)}-${idCard.slice(12, 14)}`,
    sex: Number(idCard[16]) % 2 ? '1' : '2',
    age: now.getFullYear() - year - (isBeforeBirthday ? 1 : 0),
  }
  return kind === 'info' ? info : (info[kind] ?? '')
}
