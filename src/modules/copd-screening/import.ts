import { type ImportMapping, mapToSameKeys } from '@/visits/history-import/place'

export const copdScreeningImport: ImportMapping = mapToSameKeys('height', 'weight', 'bmi')
