/** Codes of options that rules depend on. */
import type { FormCondition, FormRecord } from '@/forms/types'

/** Visit classes that follow from measured values. */
export const SATISFACTORY_CLASS = '1'
export const UNSATISFACTORY_CLASS = '2'

/**
 * Whether measured values determine the class. The other classes are an adverse reaction and a complication, which only
 * the doctor records.
 */
export const isClassDerived = ({ followupClass }: FormRecord): boolean =>
  ['', SATISFACTORY_CLASS, UNSATISFACTORY_CLASS].includes(String(followupClass ?? ''))

/** Codes of `followupMeth`. */
export const VISIT_AT_CLINIC_CODE = '1'
export const VISIT_BY_PHONE_CODE = '3'

/** Codes of `medicCompli`. */
export const REGULAR_MEDICATION_CODE = '1'
export const INTERMITTENT_MEDICATION_CODE = '2'

/** The option "其他" in the server's lists. */
export const OTHER_OPTION_CODE = '99'

/** Codes of `visitEffect`, the outcome of a visit. */
const TEMPORARILY_LOST_CODE = '2'
export const CARE_ENDED_CODE = '3'

/** Active COPD visits have the field `isLost` instead of an outcome. */
const ACTIVE_VISIT_LOST_CODE = '1'

/** Whether the resident was met. Missed visits have few required fields. */
export const wasResidentMet = ({ visitEffect, isLost }: FormRecord): boolean =>
  isLost !== ACTIVE_VISIT_LOST_CODE && ![TEMPORARILY_LOST_CODE, CARE_ENDED_CODE].includes(String(visitEffect))

export const isResidentTemporarilyLost = ({ visitEffect }: FormRecord): boolean =>
  String(visitEffect) === TEMPORARILY_LOST_CODE

export const hasCareEnded = ({ visitEffect }: FormRecord): boolean => String(visitEffect) === CARE_ENDED_CODE

/** Unlike `wasResidentMet`, this is false for an empty outcome. */
export const residentMetCondition: FormCondition<'visitEffect'> = {
  not: { key: 'visitEffect', is: ['', TEMPORARILY_LOST_CODE, CARE_ENDED_CODE] },
}

/**
 * Returns the keys that say why the resident was missed, or none if the resident was met. A later visit doesn't repeat
 * them.
 */
export const getMissedVisitReasonKeys = (visit: FormRecord): string[] =>
  wasResidentMet(visit) ? [] : ['visitEffect', 'noVisitReason', 'noVisitReasonOther', 'noVisitReasonOtherNot']

/** Keys of a referral. A new visit doesn't repeat that of the last one. */
export const REFERRAL_KEYS = ['isRef', 'refDate', 'reasonRef', 'refHosp', 'refInstDepar', 'refResults']
