import { partten } from '.'

/**
 * Returns the badge characters of a resident's population classes, which are codes separated by commas. A code can lack
 * its leading zero or have one too many: "5" means "05", "015" means "15".
 */
export const getPopulationTags = (specPopClass: unknown): string[] =>
  String(specPopClass ?? '')
    .split(',')
    .flatMap((part) => {
      const code = part.trim()
      const codeVariants = [code, code.padStart(2, '0'), code.replace(/^0+/, '')]
      return codeVariants.map((variant) => partten.spopClassIcons[variant]).find(Boolean) ?? []
    })
