/*
 * Imports height, weight and bmi from earlier visits under unchanged names.
 */
import { type ImportMapping, mapToSameKeys } from '@/visits/history-import/mapping'

export const copdScreeningImportMapping: ImportMapping = mapToSameKeys('height', 'weight', 'bmi')
