/*
 * Maps the names that visits of different kinds have in common to the keys of a diabetes visit.
 * `sameKeys` covers those that are named alike, a text renames one, and `bp` spreads over two
 * keys, upper pressure first. Entries made with `codes` also name the option list that their codes
 * belong to, since a code has no meaning without it. `stapleFood` refers to the target amount, so
 * `currentStapleFood` has no place here.
 */
import { codes, doctor, type Places, sameKeys, shownAs } from '@/visits/history-import/place'
import type { ImportSource } from '@/visits/import-sources'

/** Where a visit keeps what it shares with visits of other kinds. */
const places: Places = {
  ...sameKeys('followupDate', 'visitEffect', 'nextFlupDate', 'checkDate', 'photo'),
  ...sameKeys('height', 'dorPedisArteryPuls', 'psychAdjst', 'compliBeh', 'otherCheck', 'other'),
  ...sameKeys('treatment', 'treatmentOther', 'medicCompli', 'medicineOtherNot', 'advDrugReacDescr'),
  ...sameKeys('riskLevel', 'updateReason', 'dietaryList', 'reasonRef'),
  followupMeth: codes('followupMeth', 'sfTypeList'),
  noVisitReason: codes('noVisitReason', 'sfCauseList'),
  noVisitReasonOther: 'noVisitReasonOtherNot',
  flupDoc: doctor,
  weight: 'currentWeight',
  bmi: 'currentBodMasIndx',
  targetWeight: 'targtWeight',
  targetBmi: 'targtBodMasIndx',
  bp: ['bloodPressure', 'bloodPressureTwo'],
  dailySmoke: shownAs('dailySmokingNum', 'currentDailySmok'),
  targetDailySmoke: 'targtDailySmok',
  dailyDrink: 'currentDailyClclCon',
  targetDailyDrink: 'targtDailyAlclCon',
  exerciseFreq: shownAs('exerTimes', 'motionFrequency'),
  exerciseDuration: 'currentExeMin',
  targetExerciseFreq: 'targtMovTimes',
  targetExerciseDuration: 'targtMovMin',
  stapleFood: 'targtStapleFood',
  symptoms: codes('diabatesSymptoms', 'tnBzList'),
  symptomsOther: 'diabatesSymptomsOther',
  fastingGlucose: 'fasBdGluMg',
  postprandialGlucose: 'posBdGluMg',
  hemoglobin: 'glyHemo',
  drugList: 'diabatesFollowUpCurdrugstatList',
  medicineNot: codes('medicineNot', 'sfIrregularityList'),
  advDrugReac: codes('adverseReactions', 'sfBBadList'),
  followupClass: codes('followupClass', 'sfTTypeList'),
  refInstDepar: shownAs('refHosp', 'refInstDepar'),
  signature: 'residentSignaImg',
}

export const diabetesImport: ImportSource = { places }
