import { recordsOf } from '@/common/values'
import type { Places } from '@/visits/history-import/place'
import { blankDrug } from './record'
import { pressure, vital } from './sections/general-condition'

/** Where a check-up keeps what it takes over from a follow-up. */
export const checkupImport: Places = {
  heartRate: `${vital}.pulseRate`,
  height: `${vital}.height`,
  weight: `${vital}.weight`,
  bmi: `${vital}.bodyMassIndex`,
  bp: [`${pressure}.bloodPressureRight1`, `${pressure}.bloodPressureRight2`],
  drugList: {
    keys: ['treatmentData.treatmentMadications'],
    write: (rows) => recordsOf(rows).map(({ drugName }) => ({ ...blankDrug, drugName })),
  },
}
