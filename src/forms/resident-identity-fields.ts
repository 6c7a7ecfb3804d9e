/** Form fields for the resident's name and ID number. Entering one of them identifies the resident. */
import { $toast } from '@/common/toast'
import { toText } from '@/common/values'
import { normalizeAndCheckIdNumber } from '@/widgets/id-number-owner'
import { findResidentsExactly } from '@/widgets/residents'
import type { Form, ResidentField } from './types'

type IdentityKey = 'residentName' | 'certNumId'

/** Typing replaces a selected resident, so the value in the other field is cleared. */
const createIdentityField = (
  label: string,
  key: IdentityKey,
  otherKey: IdentityKey,
): ResidentField<IdentityKey> => ({
  kind: 'resident',
  label,
  key,
  by: key,
  on: {
    input(form) {
      if (form.state.isChosen) form.fill({ [otherKey]: '' })
      form.state.isChosen = false
    },
  },
  settle(form, residentOrText) {
    if (typeof residentOrText === 'object') {
      const { residentName, certNumId } = residentOrText
      form.fill({ residentName, certNumId })
      form.state.isChosen = true
    } else if (residentOrText) {
      const enteredText =
        key === 'certNumId' ? normalizeAndCheckIdNumber(residentOrText) : residentOrText.trim()
      if (enteredText !== form.record[key]) form.fill({ [key]: enteredText })
      // The ID number beside the name identifies the resident, and is handled by its own field.
      if (key === 'residentName' && form.record.certNumId) return
    }
    form.state.named = { found: residentOrText }
  },
})

export const residentIdentityFields: readonly ResidentField<IdentityKey>[] = [
  createIdentityField('居民姓名', 'residentName', 'certNumId'),
  createIdentityField('身份证号码', 'certNumId', 'residentName'),
]

/**
 * Fills in the missing name or ID number if the doctor has typed only one of them. Returns false if several residents
 * have this name.
 */
export async function completeResidentIdentity({ record, fill }: Form): Promise<boolean> {
  const [residentName, certNumId] = [toText(record.residentName), toText(record.certNumId)]
  if (!residentName === !certNumId) return true
  const residents = await findResidentsExactly(residentName || certNumId)
  if (residents.length > 1) $toast(`有${residents.length}位居民叫“${residentName}”，请选择`)
  else if (residents[0]) fill({ residentName: residents[0].residentName, certNumId: residents[0].certNumId })
  return residents.length < 2
}
