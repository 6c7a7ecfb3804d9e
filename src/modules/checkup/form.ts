/** The health check-up: whom it is about, and a tab for each part of the examination. */
import type { FormTable, ResidentField } from '@/forms/types'
import type { CheckupKey } from './keys'
import { evaluation } from './sections/evaluation'
import { examination } from './sections/examination'
import { generalCondition } from './sections/general-condition'
import { lifestyle } from './sections/lifestyle'
import { problems } from './sections/problems'
import { treatment } from './sections/treatment'

export const HEADER = 'header'

type Box = 'residentName' | 'certNumId'

/** Typing in one box leaves the resident who was chosen before, of whom nothing may stay in the other one. */
const resident = (label: string, key: Box, other: Box): ResidentField<CheckupKey> => ({
  kind: 'resident',
  label,
  key,
  by: key,
  on: {
    input(form) {
      if (form.state.isChosen) form.fill({ [other]: '' })
      form.state.isChosen = false
    },
  },
  settle(form, found) {
    if (typeof found === 'object') {
      const { residentName, certNumId } = found
      form.fill({ residentName, certNumId })
      form.state.isChosen = true
    }
    form.state.named = { found }
  },
})

export const checkupForm: FormTable<CheckupKey> = {
  cards: [
    {
      title: '居民',
      tab: HEADER,
      fields: [
        resident('居民姓名', 'residentName', 'certNumId'),
        resident('身份证号码', 'certNumId', 'residentName'),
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
}
