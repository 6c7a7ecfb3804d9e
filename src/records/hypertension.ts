import { identity, lists, texts } from './blank'

/** What makes a visit complete. */
export const hypertensionCompleteness = [
  'residentName',
  'certNumId',
  'followupDate',
  'followupMeth',
  'visitEffect',
  'hyptensSymptoms',
  'systolicPress',
  'diastolicPress',
  'rate',
  'bodyMassIndex',
  'targetBmi',
  'weight',
  'targetWeight',
  'height',
  'dailySmokingNum',
  'targetSmokeCount',
  'dailySmk',
  'targetDrinkCount',
  'motionFrequency',
  'exerDura',
  'targetTrainTimesWeek',
  'targetTrainMinute',
  'sltIntake',
  'targetSalt',
  'psychFeat',
  'compliBeh',
  'treatment',
  'medicCompli',
  'advDrugReac',
  'followupClass',
]

/** A blank visit. */
export const blankHypertensionVisit = {
  ...identity,
  ...texts('followupDate', 'followupMeth', 'followupType'),
  ...texts('systolicPress', 'diastolicPress', 'bloodPressure', 'targetBloodPressure'),
  ...texts('height', 'weight', 'targetWeight', 'bodyMassIndex', 'targetBmi'),
  ...texts('otherSigns', 'waistline', 'rate', 'hyptensSymptoms', 'other', 'riskLevel'),
  ...texts('currentSmoking', 'smokingAge', 'isSmokingLastSevnDays', 'dailySmokingNum', 'targetSmokeCount'),
  // `dailySmk` is alcohol, in spite of its name.
  ...texts('currentDrink', 'dailySmk', 'targetDrinkCount'),
  ...texts('exerDura', 'targetTrainMinute', 'motionFrequency', 'targetTrainTimesWeek'),
  ...texts('sltIntake', 'targetSalt', 'psychFeat', 'compliBeh', 'auxiExamCode'),
  ...texts('medicCompli', 'medicineNot', 'medicineOtherNot', 'advDrugReac', 'advDrugReacDescr'),
  ...texts('followupClass', 'flupDocId', 'flupDoc', 'residentSigna', 'remark'),
  ...texts('basicInfo', 'indentiRst', 'indentiRstName', 'nextFlupDate', 'lifestyleGuid'),
  ...texts('visitEffect', 'noVisitReasonOtherNot', 'noVisitReason'),
  ...texts('isRef', 'refDate', 'reasonRef', 'refHosp', 'modStat', 'updateReason', 'divisionId', 'failMsg'),
  versionNo: 0,
  ...texts('auxiExam', 'treatment', 'compeleteRate', 'compeleteNames'),
  ...lists('hyptensFollowUpGuidList', 'hyptensFollowUpSymList'),
  ...lists('hyptensFollowUpCurdrugstatList', 'hyptensFollowUpAuxilExamList'),
  ...texts('sex', 'specPopClass', 'infoDivisionId', 'divisionName', 'permanentAdd', 'currentAdd', 'empiId'),
}

/** A blank special archive, with one row for the drugs of the first visit. */
export const blankHypertensionArchive = {
  ...texts('clinicalDate', 'deptOfFirstVisit', 'bodyMassIndex', 'residentName', 'certNumId', 'infoNum'),
  ...texts('dateOfFirstVisit', 'hyptensSymptoms', 'height', 'systolicPress', 'diastolicPress', 'weight'),
  ...texts('rate', 'other', 'respDoc', 'flupDoc', 'flupDocId', 'managerOrgName', 'familyHistroy'),
  ...texts('documentDate', 'createOrgName', 'createName', 'checkoutSrc'),
  ...texts('smokingInfoStatus', 'drkInfoType', 'drkInfoFrq', 'drkInfoOverdose'),
  hyptensFirsVisDrugtypeList: [
    texts('hyptensMedicineType', 'drugName', 'visUsage', 'drugFreq', 'singleDose', 'unit', 'descr'),
  ],
  ...texts('hyptensFirsVisDiaList', 'lifestyleGuid', 'eatingHabits', 'phyExerFrq', 'respDocId'),
  uploadStatus: '2',
  ...texts('reason', 'createTime'),
}
