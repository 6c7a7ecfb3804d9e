/** The health check-up: whom it is about, and a tab for each part of the examination. */
import type { Form, FormTable } from '@/forms/types'
import type { Resident } from '@/widgets/residents'
import type { CheckupKey } from './keys'
import { evaluation } from './sections/evaluation'
import { examination } from './sections/examination'
import { generalCondition } from './sections/general-condition'
import { lifestyle } from './sections/lifestyle'
import { problems } from './sections/problems'
import { treatment } from './sections/treatment'

export const HEADER = 'header'

export const checkupForm = (
  settle: (form: Form, found: Resident | string) => void,
): FormTable<CheckupKey> => ({
  cards: [
    {
      title: '居民',
      tab: HEADER,
      fields: [
        { kind: 'resident', label: '居民姓名', key: 'residentName', by: 'residentName', settle },
        { kind: 'resident', label: '身份证号码', key: 'certNumId', by: 'certNumId', settle },
        { kind: 'number', label: '体检编号', key: 'barcodeNum', enable: { not: { state: 'editing' } } },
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
})
