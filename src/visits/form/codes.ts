/** Codes of choices on which rules depend. */
import type { FormCondition, FormRecord } from '@/forms/types'

/** The class of a visit by its values. */
export const SATISFACTORY = '1'
export const NOT_SATISFACTORY = '2'

/** Whether the class follows from the values. A reaction or a complication is the doctor's finding, whatever they are. */
export const isClassDerived = ({ followupClass }: FormRecord): boolean =>
  ['', SATISFACTORY, NOT_SATISFACTORY].includes(String(followupClass ?? ''))

/** Where a resident was met. */
export const AT_THE_CLINIC = '1'
export const BY_PHONE = '3'

/** How drugs are taken. */
export const REGULAR_MEDICATION = '1'
export const INTERMITTENT_MEDICATION = '2'

/** "其他", where the server's lists have it. */
export const OTHER_CODE = '99'

const LOST_FOR_NOW = '2'
export const CARE_ENDED_CODE = '3'

/** Active visits ask whether somebody was lost, all others for an outcome. */
const LOST = '1'

/** Whether the resident was met. Of a visit to somebody who wasn't, little is asked. */
export const wasResidentMet = ({ visitEffect, isLost }: FormRecord): boolean =>
  isLost !== LOST && ![LOST_FOR_NOW, CARE_ENDED_CODE].includes(String(visitEffect))

export const isTemporarilyLost = ({ visitEffect }: FormRecord): boolean =>
  String(visitEffect) === LOST_FOR_NOW

export const hasCareEnded = ({ visitEffect }: FormRecord): boolean => String(visitEffect) === CARE_ENDED_CODE

/** An outcome that says so. */
export const residentMetCondition: FormCondition<'visitEffect'> = {
  not: { key: 'visitEffect', is: ['', LOST_FOR_NOW, CARE_ENDED_CODE] },
}

/** What says why the resident was not met. Who is met now would pass for lost, and nothing would be asked of the visit. */
export const getMissedVisitKeys = (visit: FormRecord): string[] =>
  wasResidentMet(visit) ? [] : ['visitEffect', 'noVisitReason', 'noVisitReasonOther', 'noVisitReasonOtherNot']

/**
 * Who was referred once isn't referred again by the next visit. Forms for COPD, which ask for it in their own words, would
 * hide that.
 */
export const REFERRAL_KEYS = ['isRef', 'refDate', 'reasonRef', 'refHosp', 'refInstDepar', 'refResults']
