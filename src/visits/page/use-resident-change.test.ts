/*
 * Checks how a visit that was begun without a resident takes in what is known once an ID number is
 * entered, with stubs for `beginAgain` and `knownOf`.
 */
import { expect, it } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { useForm } from '@/forms/use-form'
import type { OpenVisit } from './save-visit'
import { useResidentChange } from './use-resident-change'

it('adds what is known of a resident who is named late, and keeps what was measured before', async () => {
  const record = { certNumId: '', height: '', weight: '', divisionId: '' }
  const form = useForm({ table: { cards: [] }, record, settings: () => ({}) })
  const open = shallowRef<OpenVisit>({ isFirst: true, record, origins: {} })
  const isStillTheSame = effectScope().run(() =>
    useResidentChange({
      form,
      open,
      beginAgain: async () => {},
      knownOf: async () => ({ height: '165', weight: '70', divisionId: 'g1' }),
    }),
  )!
  form.fill({ certNumId: '110119194803150123', height: '162' })
  expect(await isStillTheSame()).toBe(true)
  expect(form.record).toMatchObject({ height: '162', weight: '70', divisionId: 'g1' })
  // The baseline takes the known weight and division but keeps the empty height, so the typed 162
  // still counts as an unsaved change.
  expect(open.value.record).toEqual({ ...form.record, height: '' })
})
