/**
 * The code on the paper that a resident carries from one examination to the next. Some scanners are keyboards: they type it
 * wherever the cursor stands.
 */
import { isRightIdCardLength } from '@/common/id-card'
import { isRecord, toText } from '@/common/values'
import type { ScannedCode } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import type { StoredRecord } from '@/records/stored'

function decodeName(encoded: string): string {
  const bytes = Uint8Array.from(atob(encoded), (letter) => letter.charCodeAt(0))
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
}

/** Whom the code names; a bar code holds the exam number alone. Nothing for a code that is none of ours. */
export function readExamCode({ scanType, scanValue }: ScannedCode): StoredRecord | undefined {
  if (scanType === 'CODE128') return { barcodeNum: scanValue.trim() }
  try {
    // Some printers write single quotes, or none around numbers.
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

const SHORTEST = 4

/** Sheets are numbered in a row. */
const isNext = (code: string, number: string): boolean =>
  number.length >= SHORTEST && code[0] === number[0] && [0, 1].includes(code.length - number.length)

const countShared = (code: string, number: string): number => {
  const other = [...code].findIndex((letter, i) => letter !== number[i])
  return other < 0 ? code.length : other
}

/** The next number, where it was typed somewhere into the last one. */
export function extractInsertedNumber(value: string, number: string): string | undefined {
  const length = value.length - number.length
  const places = Array.from({ length: number.length + 1 }, (_, place) => place)
  const codes = places
    .filter((place) => value.startsWith(number.slice(0, place)) && value.endsWith(number.slice(place)))
    .map((place) => value.slice(place, place + length))
    .filter((code) => isNext(code, number))
  // Where the two have digits in common, several places fit: the one counts that leaves them most alike.
  return codes.toSorted((one, other) => countShared(other, number) - countShared(one, number))[0]
}

/** A number behind a name: the next one, or the first where there is none yet. */
export function extractAppendedNumber(value: string, number: string): string | undefined {
  if (!number) return /^[\w-]*\d{4}$/.test(value) && !isRightIdCardLength(value) ? value : undefined
  const ends = [0, 1].map((more) => value.slice(-number.length - more))
  // Of a longer number the end says nothing.
  return ends.find((code) => isNext(code, number) && !/\d$/.test(value.slice(0, -code.length)))
}
