import { partten } from '.'

/**
 * The characters that mark a resident's population classes, whose codes are joined by commas. "5" and "015" stand for "05"
 * and "15".
 */
export const getPopulationTags = (specPopClass: unknown): string[] =>
  String(specPopClass ?? '')
    .split(',')
    .flatMap((part) => {
      const code = part.trim()
      const written = [code, code.padStart(2, '0'), code.replace(/^0+/, '')]
      return written.map((one) => partten.spopClassIcons[one]).find(Boolean) ?? []
    })
