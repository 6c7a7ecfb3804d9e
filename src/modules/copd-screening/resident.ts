/** What is known of a resident before anybody asks: from the ID number and from the health archive. */
import { getAnalysisIdCard } from '@/common/id-card'
import { isBlank, text } from '@/common/values'
import { getDoctorList } from '@/config/cache'
import type { FormRecord } from '@/forms/types'
import { findArchive } from '@/records/archive'
import { ageAnswer, bodyMassAnswer } from './questionnaire'

async function fromArchive(certNumId: string): Promise<FormRecord> {
  const row = await findArchive(certNumId)
  const { phoneNum, phone, mobileNumber, divisionId, createPer, ...archive } = row?.archive ?? {}
  const measured = ['height', 'weight', 'bmi'].filter((key) => !isBlank(archive[key]))
  const creator = getDoctorList().find(({ doctorNo }) => String(doctorNo) === createPer)
  return {
    mobileNumber: text(phoneNum || phone || mobileNumber),
    divisionId: text(row?.divisionId || divisionId),
    ...Object.fromEntries(measured.map((key) => [key, text(archive[key])])),
    ...bodyMassAnswer(archive),
    ...(!isBlank(createPer) && { registerUserId: createPer, registerUserName: creator?.name ?? createPer }),
  }
}

export const knownOf = async (certNumId: string): Promise<FormRecord> => ({
  sexCode: getAnalysisIdCard(certNumId, 'sex'),
  birthday: getAnalysisIdCard(certNumId, 'birthDate'),
  ...ageAnswer(getAnalysisIdCard(certNumId, 'age')),
  ...(await fromArchive(certNumId)),
})
