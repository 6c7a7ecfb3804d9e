import type { ImportMapping } from '@/visits/history-import/place'

/** Where a constitution record keeps what it takes over from a follow-up. */
export const constitutionImport: ImportMapping = { height: 'height', weight: 'weight', bmi: 'waistline' }
