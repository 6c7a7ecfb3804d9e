import { sameKeys } from '@/visits/history-import/place'
import type { ImportSource } from '@/visits/import-sources'

export const copdScreeningImport: ImportSource = { places: sameKeys('height', 'weight', 'bmi') }
