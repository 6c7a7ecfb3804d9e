import { partten } from '.'

/** The characters that mark a resident's population classes, whose codes are joined by commas. */
export const populationTags = (specPopClass: unknown): string[] =>
  String(specPopClass ?? '')
    .split(',')
    .flatMap((code) => partten.spopClassIcons[code] ?? [])
