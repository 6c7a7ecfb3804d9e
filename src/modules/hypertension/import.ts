/*
 * Maps the keys that visits of several kinds share to the keys of a hypertension visit, so that
 * the shared history import can work with this kind. Keys with equal names are listed through
 * sameKeys, while the others name their counterpart. Coded values also name the option list to
 * which their codes belong, and the blood pressure is spread over two keys.
 */
import { codes, doctor, type Places, sameKeys, shownAs } from '@/visits/history-import/place'
import type { ImportSource } from '@/visits/import-sources'

/** Where a visit keeps what it shares with visits of other kinds. */
const places: Places = {
  ...sameKeys('followupDate', 'visitEffect', 'nextFlupDate', 'checkDate', 'photo'),
  ...sameKeys('height', 'targetWeight', 'targetBmi', 'targetSalt', 'compliBeh', 'riskLevel', 'updateReason'),
  ...sameKeys('treatment', 'treatmentOther', 'medicCompli', 'medicineOtherNot', 'advDrugReacDescr'),
  ...sameKeys('dietaryList', 'reasonRef'),
  followupMeth: codes('followupMeth', 'sfTypeList'),
  noVisitReason: codes('noVisitReason', 'sfCauseList'),
  noVisitReasonOther: 'noVisitReasonOtherNot',
  flupDoc: doctor,
  weight: 'weight',
  bmi: 'bodyMassIndex',
  bp: ['systolicPress', 'diastolicPress'],
  heartRate: 'rate',
  dailySmoke: 'dailySmokingNum',
  targetDailySmoke: 'targetSmokeCount',
  dailyDrink: 'dailySmk',
  targetDailyDrink: 'targetDrinkCount',
  exerciseFreq: 'motionFrequency',
  exerciseDuration: 'exerDura',
  targetExerciseFreq: 'targetTrainTimesWeek',
  targetExerciseDuration: 'targetTrainMinute',
  saltIntake: 'sltIntake',
  symptoms: codes('hyptensSymptoms', 'sfZzList'),
  // In visits of other kinds this key holds something else: other signs.
  symptomsOther: 'other',
  auxiliaryExam: 'auxiExam',
  drugList: 'hyptensFollowUpCurdrugstatList',
  medicineNot: codes('medicineNot', 'sfIrregularityList'),
  advDrugReac: codes('advDrugReac', 'sfBadList'),
  followupClass: codes('followupClass', 'sfTTypeList'),
  psychAdjst: 'psychFeat',
  refInstDepar: shownAs('refHosp', 'refInstDepar'),
  signature: 'residentSigna',
}

/**
 * The map is all that this kind contributes. A shared value without an entry in it has no place in
 * a hypertension visit, so a new field needs one.
 */
export const hypertensionImport: ImportSource = { places }
