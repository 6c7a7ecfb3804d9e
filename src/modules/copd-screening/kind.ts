/** What a screening for COPD is, for the page that records visits of all kinds. */
import { today } from '@/common/dates'
import { getUserInfo } from '@/config/cache'
import { required } from '@/forms/checks'
import type { Questionnaire } from '@/forms/questions/questionnaire'
import type { FormRecord } from '@/forms/types'
import type { VisitKind } from '@/visits/kind'
import { blankScreening, createScreeningForm } from './form'
import { needsExamination, totalScore } from './questionnaire'
import { findResidentValues } from './resident'

/** Who writes it, and when. */
function writtenNow(): FormRecord {
  const { name = '', doctorNo = '' } = getUserInfo().doctorInfo ?? {}
  return { registerUserId: doctorNo, registerUserName: name, inputUser: name, inputDate: today() }
}

const person = required('请完善基本信息')

export const copdScreening = (questionnaire: Questionnaire): VisitKind => ({
  name: 'copdScreening',
  blank: { ...blankScreening, ...writtenNow() },
  completeness: [],
  form: createScreeningForm(questionnaire),
  rules: () => ({ residentName: person, certNumId: person }),
  unscheduled: true,
  knownOf: findResidentValues,
  toStored({ certNumId, followupDate, nextFlupDate, flupDoc, flupDocId, ...record }) {
    const total = totalScore(record)
    return {
      ...record,
      idCard: certNumId,
      registerDate: followupDate,
      totalScore: total,
      result: needsExamination(questionnaire, total) ? '1' : '0',
      lastTime: Date.now(),
    }
  },
})
