import { type ImportMapping, mapToSameKeys } from '@/visits/history-import/mapping'

export const copdScreeningImport: ImportMapping = mapToSameKeys('height', 'weight', 'bmi')
