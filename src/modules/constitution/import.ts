import type { ImportMapping } from '@/visits/history-import/mapping'

/** The keys under which a constitution record stores values that it copies from a visit. */
export const constitutionImportMapping: ImportMapping = {
  height: 'height',
  weight: 'weight',
  bmi: 'waistline',
}
