/** What sets the follow-up of a resident without a chronic disease apart, for the page that records visits of all kinds. */

import type { VisitKind } from '@/visits/kind'
import { getCommonVisitRules } from './checks'
import { generalForm } from './form'
import { blankGeneralVisit, generalCompletenessKeys } from './record'
import { BACKEND_SUPPORT } from './server-fields'
import { showValidationFailures } from './tell-failures'

const untaken = Object.entries(BACKEND_SUPPORT).flatMap(([field, isTaken]) => (isTaken ? [] : field))

export const generalVisit: VisitKind = {
  name: 'general',
  blank: blankGeneralVisit,
  completeness: generalCompletenessKeys.filter(
    (key) => !untaken.includes(key === 'flupDocId' ? 'flupDoc' : key),
  ),
  form: generalForm,
  state: BACKEND_SUPPORT,
  rules: getCommonVisitRules,
  tellFailures: showValidationFailures,
  copiesLatest: true,
  beginsNewcomers: true,
  turnsIntoNothing: '居民没有高血压/糖尿病/慢阻肺，无法转换',
}
