/*
 * Tells the visit import which flat form keys receive its values; `openCheckup` passes this
 * mapping on for `type: 'nav'`.
 */
import { toRecords } from '@/common/values'
import type { ImportMapping } from '@/visits/history-import/mapping'
import { blankDrug } from './record'
import { BLOOD_PRESSURE_KEY, VITAL_SIGNS_KEY } from './sections/general-condition'

/** The keys under which a check-up stores values that it copies from a visit. */
export const checkupImportMapping: ImportMapping = {
  heartRate: `${VITAL_SIGNS_KEY}.pulseRate`,
  height: `${VITAL_SIGNS_KEY}.height`,
  weight: `${VITAL_SIGNS_KEY}.weight`,
  bmi: `${VITAL_SIGNS_KEY}.bodyMassIndex`,
  bp: [`${BLOOD_PRESSURE_KEY}.bloodPressureRight1`, `${BLOOD_PRESSURE_KEY}.bloodPressureRight2`],
  drugList: {
    keys: ['treatmentData.treatmentMadications'],
    // Takes over the name alone: `{ drugName: 'A', unit: 'mg' }` becomes a blank drug called 'A'
    // whose `unit` is ''.
    write: (rows) => toRecords(rows).map(({ drugName }) => ({ ...blankDrug, drugName })),
  },
}
