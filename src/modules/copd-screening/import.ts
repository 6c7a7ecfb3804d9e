import { type Places, sameKeys } from '@/visits/history-import/place'

export const copdScreeningImport: Places = sameKeys('height', 'weight', 'bmi')
