/** Defines general-population visits for the page that all kinds of visits share. */

import type { VisitKind } from '@/visits/kind'
import { getCommonVisitRules } from './checks'
import { generalForm } from './form'
import { blankGeneralVisit, generalCompletenessKeys } from './record'
import { BACKEND_SUPPORT } from './server-fields'
import { showValidationFailures } from './show-validation-failures'

/**
 * `flatMap` drops the supported fields, since an empty array adds nothing, and keeps the names of
 * the others.
 */
const unsupportedFields = Object.entries(BACKEND_SUPPORT).flatMap(([field, isSupported]) =>
  isSupported ? [] : field,
)

/**
 * The flags know the doctor only as `flupDoc`, while completeness counts `flupDocId`, hence the
 * translation in the filter. Without it, 16 instead of 15 of the 20 keys would count.
 */
export const generalVisit: VisitKind = {
  name: 'general',
  blank: blankGeneralVisit,
  completeness: generalCompletenessKeys.filter(
    (key) => !unsupportedFields.includes(key === 'flupDocId' ? 'flupDoc' : key),
  ),
  form: generalForm,
  state: BACKEND_SUPPORT,
  rules: getCommonVisitRules,
  showFailures: showValidationFailures,
  copiesLatest: true,
  fillsInDateAndDoctor: true,
  noConversionMessage: '居民没有高血压/糖尿病/慢阻肺，无法转换',
}
