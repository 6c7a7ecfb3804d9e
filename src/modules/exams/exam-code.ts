/** The code on the paper that a resident carries from one examination to the next. */
import { isRecord, text } from '@/common/values'
import type { ScannedCode } from '@/platform'
import { parseExactly } from '@/platform/exact-json'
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
    const code = parseExactly(scanValue.replaceAll("'", '"'))
    if (!isRecord(code) || !code.tjbh) return undefined
    return {
      barcodeNum: text(code.tjbh),
      residentName: decodeName(text(code.name)),
      certNumId: text(code.sfzh),
      age: text(code.age),
      sex: text(code.sex),
    }
  } catch {
    return undefined
  }
}
