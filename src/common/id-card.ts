/** Resident ID numbers: 18 characters with region, birth date, sequence and a check character (GB 11643). */

const PROVINCES = [
  '11 12 13 14 15 21 22 23 31 32 33 34 35 36 37 41 42 43 44 45 46 50 51 52 53 54 61 62 63 64 65 71 81 82 91',
].flatMap((codes) => codes.split(' '))

const WEIGHTS = [7, 9, 10, 5, 8, 4, 2, 1, 6, 3, 7, 9, 10, 5, 8, 4, 2]
const CHECK_CHARACTERS = '10X98765432'
const OLDEST_AGE = 100

const birthParts = (idCard: string) =>
  [Number(idCard.slice(6, 10)), Number(idCard.slice(10, 12)), Number(idCard.slice(12, 14))] as const

export const isRightIdCardLength = (idCard: string): boolean => /^\d{17}[\dXx]$/.test(idCard)

/**
 * A number is dictated and copied with gaps, in wide digits, or with marks that nobody sees. A name, typed into the same
 * box, keeps its blanks.
 */
export function cleanTypedNumber(typed: string): string {
  const number = typed.normalize('NFKC').replace(/[\s\p{Cf}]/gu, '')
  return /^\d+X?$/i.test(number) ? number : typed
}

/** By this residents are told apart: the letter at the end may be small or capital. Empty for nobody. */
export const normalizeIdNumber = (certNumId: unknown): string =>
  String(certNumId ?? '')
    .trim()
    .toUpperCase()

/** An empty number names nobody. */
export const isSameIdNumber = (one: unknown, other: unknown): boolean =>
  normalizeIdNumber(one) !== '' && normalizeIdNumber(one) === normalizeIdNumber(other)

/** Whether no more than a digit or two were mistyped, left out or too many. */
export function isMistyped(one: string, other: string, slips = 2): boolean {
  if (one === other) return true
  if (!slips) return false
  let same = 0
  while (one[same] === other[same]) same++
  const [left, right] = [one.slice(same), other.slice(same)]
  const [afterLeft, afterRight] = [left.slice(1), right.slice(1)]
  return (
    isMistyped(afterLeft, afterRight, slips - 1) ||
    isMistyped(afterLeft, right, slips - 1) ||
    isMistyped(left, afterRight, slips - 1)
  )
}

export const checkProvince = (idCard: string, codes: readonly string[] = PROVINCES): boolean =>
  codes.includes(idCard.slice(0, 2))

/** `date` is the date built from the other three: it moves on when they are no real calendar day. */
export function verifyBirthday(year: number, month: number, day: number, date: Date): boolean {
  const now = new Date()
  return (
    date.getFullYear() === year &&
    date.getMonth() + 1 === month &&
    date.getDate() === day &&
    date <= now &&
    now.getFullYear() - year <= OLDEST_AGE
  )
}

export function checkBirthday(idCard: string): boolean {
  const [year, month, day] = birthParts(idCard)
  return verifyBirthday(year, month, day, new Date(year, month - 1, day))
}

export function checkParity(idCard: string): boolean {
  const sum = WEIGHTS.reduce((total, weight, i) => total + weight * Number(idCard[i]), 0)
  return CHECK_CHARACTERS[sum % 11] === idCard[17]?.toUpperCase()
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
  /** Whole years today. */
  age: number
}

/** What an ID number says about its holder; the empty text when the number isn't valid. */
export function getAnalysisIdCard<K extends keyof IdCardInfo>(idCard: unknown, kind: K): IdCardInfo[K] | ''
export function getAnalysisIdCard(idCard: unknown, kind: 'info'): IdCardInfo | ''
export function getAnalysisIdCard(idCard?: unknown): string
export function getAnalysisIdCard(idCard: unknown = '', kind: keyof IdCardInfo | 'info' = 'birthDate') {
  if (!validIdCard(idCard)) return ''
  const [year, month, day] = birthParts(idCard)
  const now = new Date()
  const birthdayAhead = month > now.getMonth() + 1 || (month === now.getMonth() + 1 && day > now.getDate())
  const info: IdCardInfo = {
    birthDate: `${idCard.slice(6, 10)}-${idCard.slice(10, 12)}-${idCard.slice(12, 14)}`,
    sex: Number(idCard[16]) % 2 ? '1' : '2',
    age: now.getFullYear() - year - (birthdayAhead ? 1 : 0),
  }
  return kind === 'info' ? info : (info[kind] ?? '')
}
