/** Defines COPD screenings for the page that all kinds of visits share. */
import { today } from '@/common/dates'
import { getUserInfo } from '@/config/cache'
import { required } from '@/forms/checks'
import type { Questionnaire } from '@/forms/questions/questionnaire'
import type { FormRecord } from '@/forms/types'
import type { VisitKind } from '@/visits/kind'
import { blankScreening, createScreeningForm } from './form'
import { getTotalScore, needsExamination } from './questionnaire'
import { findResidentValues } from './resident'

/**
 * Without a logged doctor's data, the number and names become empty texts. The date is that of the
 * call, so it is taken anew for each kind that is created.
 */
function getInitialDoctorAndDate(): FormRecord {
  const { name = '', doctorNo = '' } = getUserInfo().doctorInfo ?? {}
  return { registerUserId: doctorNo, registerUserName: name, inputUser: name, inputDate: today() }
}

const residentRule = required('请完善基本信息')

export const createScreeningKind = (questionnaire: Questionnaire): VisitKind => ({
  name: 'copdScreening',
  blank: { ...blankScreening, ...getInitialDoctorAndDate() },
  completeness: [],
  form: createScreeningForm(questionnaire),
  rules: () => ({ residentName: residentRule, certNumId: residentRule }),
  unscheduled: true,
  findResidentValues,
  // Renames certNumId and followupDate to the names that the registration lists as given by the
  // server, and drops the fields for the next visit and its doctor. The score is calculated again
  // from the answers, so a total in the record is ignored. With the default questionnaire 16
  // points store result '1' and 15 store '0'.
  toStored({ certNumId, followupDate, nextFlupDate, flupDoc, flupDocId, ...record }) {
    const totalScore = getTotalScore(record)
    return {
      ...record,
      idCard: certNumId,
      registerDate: followupDate,
      totalScore,
      result: needsExamination(questionnaire, totalScore) ? '1' : '0',
      lastTime: Date.now(),
    }
  },
})
