/** The health check-up: whom it is about, and a tab for each part of the examination. */
import { residentIdentityFields } from '@/forms/resident-boxes'
import type { FormDefinition } from '@/forms/types'
import type { CheckupKey } from './cards'
import { evaluation } from './sections/evaluation'
import { examination } from './sections/examination'
import { generalCondition } from './sections/general-condition'
import { lifestyle } from './sections/lifestyle'
import { problems } from './sections/problems'
import { treatment } from './sections/treatment'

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
    ...generalCondition,
    ...lifestyle,
    ...examination,
    ...problems,
    ...treatment,
    ...evaluation,
  ],
}
