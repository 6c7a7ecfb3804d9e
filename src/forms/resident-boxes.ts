/** Whom a record is about, in a box for the name and one for the ID number, either of which finds the other. */
import { $toast } from '@/common/toast'
import { toText } from '@/common/values'
import { findResidentsExactly } from '@/widgets/residents'
import { toCheckedIdNumber } from '@/widgets/whose-number'
import type { Form, ResidentField } from './types'

type Box = 'residentName' | 'certNumId'

/** Typing in one box leaves the resident who was chosen before, of whom nothing may stay in the other one. */
const box = (label: string, key: Box, other: Box): ResidentField<Box> => ({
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
    } else if (found) {
      const written = key === 'certNumId' ? toCheckedIdNumber(found) : found.trim()
      if (written !== form.record[key]) form.fill({ [key]: written })
      // The number beside a name decides, and may still be on its way.
      if (key === 'residentName' && form.record.certNumId) return
    }
    form.state.named = { found }
  },
})

export const residentIdentityFields: readonly ResidentField<Box>[] = [
  box('居民姓名', 'residentName', 'certNumId'),
  box('身份证号码', 'certNumId', 'residentName'),
]

/** Who was typed a moment ago lacks the other half. Answers false when several residents bear the name. */
export async function completeResident({ record, fill }: Form): Promise<boolean> {
  const [residentName, certNumId] = [toText(record.residentName), toText(record.certNumId)]
  if (!residentName === !certNumId) return true
  const found = await findResidentsExactly(residentName || certNumId)
  if (found.length > 1) $toast(`有${found.length}位居民叫“${residentName}”，请选择`)
  else if (found[0]) fill({ residentName: found[0].residentName, certNumId: found[0].certNumId })
  return found.length < 2
}
