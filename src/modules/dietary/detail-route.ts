/*
 * Leads from a resident's identity number to the dietary page for a new follow-up.
 */
import type { DetailResolver } from '@/navigation/detail-resolver'
import { recordKinds } from '@/records/kinds'

export const tcmDietaryRoute: DetailResolver = async ({ certNum }) => ({
  url: recordKinds.dietary.page,
  params: { mode: 'info', type: 'create', certNumId: certNum },
})
