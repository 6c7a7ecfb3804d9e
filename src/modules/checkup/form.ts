/** The form of a check-up, with the cards of all tabs. */
import { residentIdentityFields } from '@/forms/resident-identity-fields'
import type { FormDefinition } from '@/forms/types'
import type { CheckupKey } from './cards'
import { evaluationCards } from './sections/evaluation'
import { examinationCards } from './sections/examination'
import { generalConditionCards } from './sections/general-condition'
import { healthProblemCards } from './sections/health-problems'
import { lifestyleCards } from './sections/lifestyle'
import { treatmentCards } from './sections/treatment'

/** Tab name of the cards that are always shown, above the tabs that the doctor can select. */
export const HEADER_TAB = 'header'

export const checkupForm: FormDefinition<CheckupKey> = {
  cards: [
    {
      title: '居民',
      tab: HEADER_TAB,
      fields: [
        ...residentIdentityFields,
        {
          kind: 'number',
          label: '体检编号',
          key: 'barcodeNum',
          grouped: true,
          enable: { not: { state: 'hasNumber' } },
        },
        { kind: 'slot', label: '指导医生', name: 'doctor', key: 'comData.comCheck.assesDocId' },
      ],
    },
    ...generalConditionCards,
    ...lifestyleCards,
    ...examinationCards,
    ...healthProblemCards,
    ...treatmentCards,
    ...evaluationCards,
  ],
}
