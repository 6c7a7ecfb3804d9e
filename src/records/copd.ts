import { identity, lists, texts } from './blank'

/** What makes a visit complete. */
export const copdCompleteness = [
  'residentName',
  'certNumId',
  'followupDate',
  'followupMeth',
  'visitEffect',
  'copdType',
  'copdchange',
  'copdSymptoms',
  'cat:mmrc',
  'kczg:wzsz',
  'bloodPressure',
  'bloodPressureTwo',
  'currentWeight',
  'height',
  'currentBodMasIndx',
  'heartRate:heartRateText',
  'respiratoryFrequency',
  'sp:spText',
  'adSymptoms',
  'whetherSmoke:smokeCount',
  'dqdydLow:dqdydMid:dqdydHigh',
  'psychAdjst',
  'compliBeh',
  'lgymjz:lgymjzDate',
  'fyymjz:fyymjzDate',
  'eosinophils',
  'fev1:fvc1:fev1Fvc:fev1Yjz',
  'szhFev1:szhFev1Fvc:szhFev1Yjz:zqgjg',
  'drctDate:drctJg',
  'medicCompli:hxyyblfy:ywbgyy',
  'jtyltime:yll:jtfzy:wcyltime:wcfzy',
  'hxweektime:hxmin_time',
  'followupClass',
  'reasonWay:referralReason:referralOffice',
  'acute',
]

/** A blank visit. */
export const blankCopdVisit = {
  ...identity,
  ...texts('followupDate', 'followupMeth', 'followupType', 'visitEffect'),
  ...texts('copdType', 'copdchange', 'copdSymptoms', 'copdSymptomsOther'),
  ...texts('bloodPressure', 'bloodPressureTwo', 'currentWeight', 'targtWeight'),
  ...texts('currentBodMasIndx', 'height', 'targtBodMasIndx', 'dorPedisArteryPuls'),
  ...texts('dailySmokingNum', 'targtDailySmok', 'currentDailyClclCon', 'targtDailyAlclCon'),
  ...texts('exerTimes', 'currentExeMin', 'targtMovTimes', 'targtMovMin'),
  ...texts('currentStapleFood', 'targtStapleFood', 'psychAdjst', 'compliBeh'),
  ...texts('lungFunction', 'oxygenSaturation', 'sixMinWalkDistance', 'checkDate'),
  ...texts('treatment', 'adverseReactions', 'followupClass', 'riskLevel'),
  ...texts('refInstDepar', 'telephone', 'noVisitReasonOtherNot', 'refResults'),
  ...texts('noVisitReason', 'noVisitReasonOther', 'nextFlupDate', 'nextStepManMeas'),
  ...texts('flupDocId', 'flupDoc', 'residentSignaImg', 'residentSigna', 'remark', 'lifestyleGuid'),
  ...texts('isRef', 'refDate', 'reasonRef', 'refHosp', 'updateReason'),
  ...texts('createPer', 'createName', 'createOrg', 'createOrgName', 'divisionId', 'failMsg', 'modStat'),
  ...texts('compeleteRate', 'compeleteNames'),
  ...lists('copdFollowUpCurdrugstatList'),
  ...texts('sex', 'specPopClass', 'divisionName', 'infoDivisionId', 'permanentAdd', 'currentAdd', 'empiId'),
}

/** The special archive that a first visit opens. */
export const blankCopdArchive = {
  ...identity,
  ...texts('height', 'weight', 'bodyMassIndex', 'lungFunction', 'oxygenSaturation', 'sixMinWalkDistance'),
  ...texts('systolicPress', 'diastolicPress', 'familyHistroy', 'inhalationDrug', 'riskFactors'),
  ...texts('copdType', 'dateOfFirstVisit', 'deptOfFirstVisit', 'copdSymptomsOther'),
  ...texts('documentDate', 'manaDoctorId', 'createPer', 'createName'),
  uploadStatus: '2',
  reason: '',
}

/** A blank special archive on its own page. */
export const blankRegionalCopdArchive = {
  ...blankCopdArchive,
  /** The form that it was written on, by which the server reads it. */
  version: 'dunaris',
  ...texts('qzjg', 'zdyj', 'zgzdyj', 'zgzddw', 'symptom', 'years', 'rate', 'unit', 'familyHistroyDesc'),
  ...texts('father_history', 'father_other_family_history', 'father_history_other'),
  ...texts('mother_history', 'mother_other_family_history', 'mother_history_other'),
  ...texts('siblings_history', 'siblings_other_family_history'),
  ...texts('children_history', 'children_other_family_history'),
  ...texts('createUnit', 'createOrgName', 'respDoc', 'manaUnitId', 'managerOrgName'),
  ...texts('cancellationDate', 'cancellationReason'),
  ...texts('whether_smoke', 'quitSmokingDate', 'dailySmokeCount'),
  ...texts('occupation_dust_exposure', 'cumulative_substance_exposure_time', 'occupationNature'),
  ...texts('chemical_substance_exposure', 'contactSubstance'),
  ...texts('bf_contact_history', 'cumulative_bf_contact_exposure_time'),
  ...texts('kitchen_exhaust_design', 'kitchen_fuel_type'),
  ...texts('childhood_respiratory_infection', 'frequentInfectionHistory'),
  ...texts('comorbidities', 'comorbidities_other', 'complications', 'complications_other'),
  copdFirsVisDrugtypeEntityList: [
    {
      ...texts('copdMedicineType', 'drugName', 'drugFreq', 'visUsage', 'singleDose'),
      ...texts('medicineMoring', 'medicineNoon', 'medicineNight', 'unit', 'descr'),
    },
  ],
}
