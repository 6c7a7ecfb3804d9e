/** Defines how visits for hypertension and diabetes are created from check-ups. */
import type { SetOptions } from '@/config/types'
import { createEmptyTexts } from '@/records/blank'
import { blankDiabetesVisit, diabetesCompletenessKeys } from '@/records/diabetes'
import { blankHypertensionVisit, hypertensionCompletenessKeys } from '@/records/hypertension'
import { recordKinds } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored-record'
import { classifyByBloodPressure, classifyByGlucose } from '@/visits/form/classes'
import { REFERRAL_KEYS } from '@/visits/form/codes'

/**
 * Each entry of `visitKindsFromCheckup` drives one generation step: `createVisit` reads `blank`,
 * `uncopiedKeys` and `drugs`, and `createOrUpdateVisit` reads the class and completeness rules.
 */
export interface GeneratedVisitKind {
  /**
   * Stored in the `type` column of `followUp`, where 1 is hypertension and 2 is diabetes. Pulled
   * records count differently: there the same visits have types 2 and 3.
   */
  type: 1 | 2
  /**
   * Passed to `hasResidentDisease`. If no selected check-up matches, the whole step is skipped and
   * not reported.
   */
  disease: string
  /** The values with which a resident's first visit starts. */
  blank: StoredRecord
  /**
   * Evaluated after the other values of the visit are set, because the result is stored with them
   * in `compeleteRate`.
   */
  completeness: readonly string[]
  /** Maps the keys of the visit to those of the check-up. */
  measurements: Readonly<Record<string, string>>
  /**
   * Key of the visit's drug list. It is only overwritten if the check-up has drug entries, so a
   * check-up without any leaves the copied list in place.
   */
  drugs: string
  /** The visit class is recalculated if one of these values changes. */
  classedBy: readonly string[]
  /**
   * Gets the visit after the check-up's values were merged into it. If it returns `undefined`, the
   * visit keeps the class it had.
   */
  classOf: (visit: StoredRecord, settings: SetOptions) => string | undefined
  /**
   * Keys that aren't copied from the last visit, such as identifiers, signatures, measurements and findings. The new
   * visit may be uploaded before a doctor has checked them.
   */
  uncopiedKeys: readonly string[]
  /**
   * The numbers continue from the archive step, which is 1, so they must follow the order of
   * `visitKindsFromCheckup`.
   */
  step: string
  done: string
}

/**
 * Both kinds list these in `uncopiedKeys`. `createVisit` sets them to empty texts after copying
 * the last visit; otherwise the new visit would carry the identifiers of the old one.
 */
const VISIT_SPECIFIC_KEYS = ['id', 'visitId', 'examNum', 'inputter', 'inputterId', 'photo']

/**
 * Returns a new object, so the blank visits that the forms use stay unchanged. A measurement
 * omitted here, such as `height`, is still in the generated visit, because `getCheckupValues`
 * writes a value for every key of `measurements`.
 */
const omitKeys = (blank: StoredRecord, ...keys: string[]): StoredRecord =>
  Object.fromEntries(Object.entries(blank).filter(([key]) => !keys.includes(key)))

/** Further empty fields, which the blank visits of the forms don't have. */
const additionalBlankFields = createEmptyTexts(
  'id',
  'removeMedicineRecordIds',
  'photo',
  'exam_num',
  'visit_id',
  'visitUnit',
)

/**
 * The steps run in this order, each in its own transaction. If the hypertension visits can't be
 * saved, the diabetes visits are still generated. A resident with both diseases gets one visit of
 * each kind.
 */
export const visitKindsFromCheckup: readonly GeneratedVisitKind[] = [
  {
    type: recordKinds.hypertension.type,
    disease: recordKinds.hypertension.disease.code,
    blank: {
      ...omitKeys(
        blankHypertensionVisit,
        'status',
        'isDeleted',
        'versionNo',
        'height',
        'weight',
        'targetWeight',
        'bodyMassIndex',
        'targetBmi',
        'rate',
        'dailySmokingNum',
        'targetSmokeCount',
        'dailySmk',
        'targetDrinkCount',
        'exerDura',
        'targetTrainMinute',
        'motionFrequency',
        'targetTrainTimesWeek',
      ),
      ...additionalBlankFields,
    },
    completeness: hypertensionCompletenessKeys,
    measurements: {
      height: 'height',
      weight: 'weight',
      bodyMassIndex: 'bodyMassIndex',
      rate: 'heartRate',
      systolicPress: 'systolicPress',
      diastolicPress: 'diastolicPress',
    },
    drugs: 'hyptensFollowUpCurdrugstatList',
    classedBy: ['systolicPress', 'diastolicPress'],
    // Both pressures are available here, even if only one of them changed.
    classOf: (visit, settings) => classifyByBloodPressure(visit, settings),
    uncopiedKeys: [
      ...VISIT_SPECIFIC_KEYS,
      ...REFERRAL_KEYS,
      'residentSigna',
      'systolicPress',
      'diastolicPress',
      'waistline',
      'otherSigns',
      'checkDate',
      'auxiExam',
    ],
    step: '2.新建/更新高血压',
    done: '高血压已生成',
  },
  {
    type: recordKinds.diabetes.type,
    disease: recordKinds.diabetes.disease.code,
    blank: {
      ...omitKeys(
        blankDiabetesVisit,
        'status',
        'isDeleted',
        'versionNo',
        'bloodPressure',
        'bloodPressureTwo',
        'height',
        'fasBdGluMg',
        'currentWeight',
        'targtWeight',
        'currentBodMasIndx',
        'targtBodMasIndx',
        'dailySmokingNum',
        'exerDura',
        'targtDailySmok',
        'currentDailyClclCon',
        'targtDailyAlclCon',
        'exerTimes',
        'targtMovTimes',
        'currentExeMin',
        'targtMovMin',
        'currentStapleFood',
        'targtStapleFood',
      ),
      ...additionalBlankFields,
      ...createEmptyTexts(
        'ydstype',
        'ydsfre',
        'ydstype2',
        'ydsfre2',
        'ydstype3',
        'ydsfre3',
        'treatmentOther',
      ),
    },
    completeness: diabetesCompletenessKeys,
    measurements: {
      height: 'height',
      currentWeight: 'weight',
      currentBodMasIndx: 'bodyMassIndex',
      rate: 'heartRate',
      bloodPressure: 'systolicPress',
      bloodPressureTwo: 'diastolicPress',
      fasBdGluMg: 'fastingBloodGlucose',
      posBdGluMg: 'postprandialBloodGlucose',
    },
    drugs: 'diabatesFollowUpCurdrugstatList',
    classedBy: ['fasBdGluMg'],
    classOf: classifyByGlucose,
    uncopiedKeys: [
      ...VISIT_SPECIFIC_KEYS,
      ...REFERRAL_KEYS,
      'residentSignaImg',
      'fasBdGluMg',
      'posBdGluMg',
      'other',
      'otherCheck',
    ],
    step: '3.新建/更新糖尿病',
    done: '糖尿病已生成',
  },
]
