/** What a check-up tells a visit for a chronic disease. */
import type { SetOptions } from '@/config/types'
import { createEmptyTexts } from '@/records/blank'
import { blankDiabetesVisit, diabetesCompletenessKeys } from '@/records/diabetes'
import { blankHypertensionVisit, hypertensionCompletenessKeys } from '@/records/hypertension'
import { recordKinds } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored'
import { classifyByGlucose, classifyByPressure } from '@/visits/form/classes'
import { REFERRAL_KEYS } from '@/visits/form/codes'

export interface GeneratedKind {
  type: 1 | 2
  disease: string
  /** What a resident's first visit starts from. */
  blank: StoredRecord
  completeness: readonly string[]
  /** The keys of the visit, and what they are called in a check-up. */
  measurements: Readonly<Record<string, string>>
  drugs: string
  /** The values by which it gets its class. The last visit's would judge other ones. */
  classedBy: readonly string[]
  classOf: (visit: StoredRecord, settings: SetOptions) => string | undefined
  /**
   * What a new visit doesn't take over from the last one: its identity, signature and measurements, and what a doctor
   * has found or arranged there. It may go up without anybody having looked at it.
   */
  own: readonly string[]
  step: string
  done: string
}

const IDENTITY = ['id', 'visitId', 'examNum', 'inputter', 'inputterId', 'photo']

/** Fields that a blank visit doesn't have, so that they don't count against its completeness. */
const without = (blank: StoredRecord, ...keys: string[]): StoredRecord =>
  Object.fromEntries(Object.entries(blank).filter(([key]) => !keys.includes(key)))

const added = createEmptyTexts('id', 'removeMedicineRecordIds', 'photo', 'exam_num', 'visit_id', 'visitUnit')

export const generatedKinds: readonly GeneratedKind[] = [
  {
    type: recordKinds.hypertension.type,
    disease: recordKinds.hypertension.disease.code,
    blank: {
      ...without(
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
      ...added,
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
    classOf: (visit, settings) => classifyByPressure(visit, settings),
    own: [
      ...IDENTITY,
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
      ...without(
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
      ...added,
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
    own: [
      ...IDENTITY,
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
