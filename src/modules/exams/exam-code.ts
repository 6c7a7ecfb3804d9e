/**
 * Reads the code on the sheet that a resident carries from one exam to the next. Some scanners act as keyboards, and
 * type the code into the focused input.
 */
import { isRightIdCardLength } from '@/common/id-card'
import { isRecord, toText } from '@/common/values'
import type { ScannedCode } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import type { StoredRecord } from '@/records/stored-record'

function decodeName(encodedName: string): string {
  const bytes = Uint8Array.from(atob(encodedName), (letter) => letter.charCodeAt(0))
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
}

/** Returns the resident's data from a QR code, or only the exam number from a bar code. Undefined for any other code. */
export function parseExamCode({ scanType, scanValue }: ScannedCode): StoredRecord | undefined {
  if (scanType === 'CODE128') return { barcodeNum: scanValue.trim() }
  try {
    // Some printers put single quotes around the texts in the code, and none around numbers.
    const code = parseExactJson(scanValue.replaceAll("'", '"'))
    if (!isRecord(code) || !code.tjbh) return undefined
    return {
      barcodeNum: toText(code.tjbh),
      residentName: decodeName(toText(code.name)),
      certNumId: toText(code.sfzh),
      age: toText(code.age),
      sex: toText(code.sex),
    }
  } catch {
    return undefined
  }
}

const MIN_EXAM_NUMBER_LENGTH = 4

/** Exam numbers are consecutive, so the next one begins with the same character and is at most one character longer. */
const isLikelyExamNumber = (code: string, lastNumber: string): boolean =>
  lastNumber.length >= MIN_EXAM_NUMBER_LENGTH &&
  code[0] === lastNumber[0] &&
  [0, 1].includes(code.length - lastNumber.length)

const getCommonPrefixLength = (code: string, lastNumber: string): number => {
  const firstDifferenceIndex = [...code].findIndex((letter, i) => letter !== lastNumber[i])
  return firstDifferenceIndex < 0 ? code.length : firstDifferenceIndex
}

/** Finds an exam number that a scanner has inserted into `lastNumber`, at any position. */
export function extractInsertedNumber(value: string, lastNumber: string): string | undefined {
  const insertedLength = value.length - lastNumber.length
  const positions = Array.from({ length: lastNumber.length + 1 }, (_, position) => position)
  const candidates = positions
    .filter(
      (position) =>
        value.startsWith(lastNumber.slice(0, position)) && value.endsWith(lastNumber.slice(position)),
    )
    .map((position) => value.slice(position, position + insertedLength))
    .filter((code) => isLikelyExamNumber(code, lastNumber))
  // If both numbers share digits, several positions fit. The candidate that is most similar to the last number is the
  // right one.
  return candidates.toSorted(
    (one, other) => getCommonPrefixLength(other, lastNumber) - getCommonPrefixLength(one, lastNumber),
  )[0]
}

/**
 * Finds an exam number that a scanner has appended to a name. If `lastNumber` is empty, the whole value must be an exam
 * number.
 */
export function extractAppendedNumber(value: string, lastNumber: string): string | undefined {
  if (!lastNumber) return /^[\w-]*\d{4}$/.test(value) && !isRightIdCardLength(value) ? value : undefined
  const candidates = [0, 1].map((extraLength) => value.slice(-lastNumber.length - extraLength))
  // Ignores the end of a longer number, such as a telephone number.
  return candidates.find(
    (code) => isLikelyExamNumber(code, lastNumber) && !/\d$/.test(value.slice(0, -code.length)),
  )
}
