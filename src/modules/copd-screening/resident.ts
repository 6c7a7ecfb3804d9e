/** Finds the values with which a new screening starts, in the resident's ID number and archive. */
import { getAnalysisIdCard } from '@/common/id-card'
import { isBlank, toText } from '@/common/values'
import { getDoctorList } from '@/config/cache'
import type { FormRecord } from '@/forms/types'
import { findArchive } from '@/records/archive'
import { getAgeAnswer, getBodyMassAnswer } from './questionnaire'

async function findArchiveValues(certNumId: string): Promise<FormRecord> {
  const archiveRow = await findArchive(certNumId)
  // Without an archive everything falls back to an empty object, which gives an empty phone number
  // and division and leaves out the measurements.
  const { phoneNum, phone, mobileNumber, divisionId, createPer, ...archive } = archiveRow?.archive ?? {}
  const measuredKeys = ['height', 'weight', 'bmi'].filter((key) => !isBlank(archive[key]))
  const archiveCreator = getDoctorList().find(({ doctorNo }) => String(doctorNo) === createPer)
  // The calculated index comes after the archived one and replaces it if height and weight are
  // both usable. Otherwise an archived index stays, without an answer to question 3. A creator who
  // isn't in the list of doctors is shown by the code in createPer.
  return {
    mobileNumber: toText(phoneNum || phone || mobileNumber),
    divisionId: toText(archiveRow?.divisionId || divisionId),
    ...Object.fromEntries(measuredKeys.map((key) => [key, toText(archive[key])])),
    ...getBodyMassAnswer(archive),
    ...(!isBlank(createPer) && {
      registerUserId: createPer,
      registerUserName: archiveCreator?.name ?? createPer,
    }),
  }
}

/**
 * The age answer is missing if the age is unknown, and empty if it is under 40.
 */
export const findResidentValues = async (certNumId: string): Promise<FormRecord> => ({
  sexCode: getAnalysisIdCard(certNumId, 'sex'),
  birthday: getAnalysisIdCard(certNumId, 'birthDate'),
  ...getAgeAnswer(getAnalysisIdCard(certNumId, 'age')),
  ...(await findArchiveValues(certNumId)),
})
