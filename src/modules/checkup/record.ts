/** The record of a check-up. Each section is stored in its own column. */
import { isBlank } from '@/common/values'
import { createEmptyLists, createEmptyTexts, createRecordFactory } from '@/records/blank'
import { parseRecord, type StoredRecord } from '@/records/stored-record'

/** Creates a record with the first option for each key, which means that nothing was found. */
const createNormalCodes = createRecordFactory('1')

const noDiseaseCodes: readonly string[] = ['1']

/** Texts that a record doesn't contain until the doctor enters them. */
type OptionalTexts<Key extends string> = Partial<Record<Key, string>>
const declareOptionalTexts = <Key extends string>(): OptionalTexts<Key> => ({})

export const blankDrug = {
  ...createEmptyTexts('drugName', 'usages', 'comsmpt', 'medicFreque', 'unit'),
  ...createEmptyTexts('medicTime', 'medicTimeUnit', 'medicCompli'),
}
export const blankVaccination = createEmptyTexts('vaccName', 'inculatDate', 'inculatInstit')

/** Returns whether nothing was entered about a hospital stay, a drug or a vaccination. */
export const isBlankRow = ({ id: _, hospType: __, ...row }: StoredRecord): boolean =>
  Object.values(row).every(isBlank)

/**
 * Clears the `id` of a blank row if another row has the same one. Earlier versions gave the blank hospital stay and the
 * blank home care of a new check-up the same `id`.
 */
export const withUniqueIds = (rows: readonly StoredRecord[]): StoredRecord[] =>
  rows.map((row) => {
    const isIdShared = rows.some((otherRow) => otherRow !== row && otherRow.id === row.id)
    return isIdShared && isBlankRow(row) ? { ...row, id: '' } : row
  })

/** The record of a new check-up. Most choices start with the normal option, and measurements are empty. */
export const blankCheckup = {
  comData: {
    comCheck: createEmptyTexts(
      'temperature',
      'pulseRate',
      'waistline',
      'respiratoryRate',
      'height',
      'weight',
      'bodyMassIndex',
      'assesDocId',
      'assesDoc',
    ),
    comBloodPressure: createEmptyTexts(
      'bloodPressureLeft1',
      'bloodPressureLeft2',
      'bloodPressureRight1',
      'bloodPressureRight2',
    ),
    comSymptom: {
      ...createEmptyLists('symptoms'),
      otherDesc: '',
      ...declareOptionalTexts<'symptomsRemark'>(),
    },
    comAssessment: {
      elderSelfAssess: '1',
      ...createEmptyTexts('elderCognitive', 'elderEmotional', 'elderSelfCare'),
    },
  },
  /** The self-care assessment. It gets its `id` when the doctor completes it. */
  oldElderData: {
    ...createEmptyTexts(
      'id',
      'eatingResult',
      'eatingScore',
      'washResult',
      'washScore',
      'dressResult',
      'dressScore',
    ),
    ...createEmptyTexts('toiletResult', 'toiletScore', 'activityResult', 'activityScore', 'totalResult'),
    totolScore: 0,
    ...createEmptyTexts('assesDoc', 'assesDocId', 'assessTime'),
  },
  lifeData: {
    lifePhysicalExercise: createEmptyTexts(
      'phyExerFrq',
      'phyExerTime',
      'phyExerStickTime',
      'phyExerOtherForm',
    ),
    lifeEatHabits: createEmptyTexts('eatingHabits'),
    lifeSmoke: {
      ...createNormalCodes('smokingInfoStatus'),
      ...createEmptyTexts('smokingInfoDaily', 'smokingInfoStart', 'smokingInfoCess'),
    },
    lifeDrinkWine: {
      ...createNormalCodes('drkInfoFrq'),
      ...createEmptyTexts('drkInfoVol', 'drkInfoAbsAge', 'drkInfoIsAbs', 'drkInfoIsAbsYear', 'drkInfoType'),
      ...createEmptyTexts('drkInfoTypeDesc'),
      ...declareOptionalTexts<'drkInfoStartDrk'>(),
    },
    lifeOde: {
      ...createNormalCodes('factorsExposureHistoryAnyHarm'),
      ...createEmptyTexts('typeOfWork', 'workingSeniority', 'dust', 'dustMeasures', 'dustMeasuresExplain'),
      ...createEmptyTexts('radiate', 'radiateMeasures', 'physicalFactor', 'physicalFactorMeasures'),
      ...createEmptyTexts('chemicalSubstances', 'chemicalSubstancesMeasures', 'others', 'othersMeasures'),
      ...declareOptionalTexts<
        | 'radiateMeasuresExplain'
        | 'physicalFactorMeasuresExplain'
        | 'chemicalSubstancesMeasuresExplain'
        | 'othersMeasuresExplain'
      >(),
    },
  },
  peData: {
    peOrgan: {
      ...createNormalCodes('organFuncOralLip', 'organFuncOralPharynx', 'hearing', 'motorFunc'),
      ...createEmptyTexts('toothType'),
      ...createEmptyTexts(
        'toothLackLeftTop',
        'toothLackRightTop',
        'toothLackLeftBottom',
        'toothLackRightBottom',
      ),
      ...createEmptyTexts(
        'toothCariesLeftTop',
        'toothCariesRightTop',
        'toothCariesLeftBottom',
        'toothCariesRightBottom',
      ),
      ...createEmptyTexts(
        'toothFalseLeftTop',
        'toothFalseRightTop',
        'toothFalseLeftBottom',
        'toothFalseRightBottom',
      ),
      // Despite its name, `smokingInfoCess` is the corrected vision of the left eye.
      ...createEmptyTexts('lelfEyeVision', 'rigthEyeVision', 'smokingInfoCess', 'rigthEyeVisionCor'),
      ...createEmptyTexts('fundus', 'abFundusDescr'),
      ...createNormalCodes('skin', 'sclera', 'lymphNode'),
      ...createEmptyTexts('abSkinDescr', 'abScleralDescr', 'abLymphNodeDecr'),
    },
    peLungs: {
      ...createNormalCodes('lungBarrelChst', 'lungRespiratorySds', 'lungRalph'),
      ...createEmptyTexts('lungRespiratoryDescr', 'lungRalphDescr'),
    },
    peHeart: {
      ...createNormalCodes('heartRhythm', 'heartMurmur'),
      ...createEmptyTexts('heartRate', 'heartMurmurDescr'),
    },
    peAbdomen: {
      ...createNormalCodes('abdominalTenderness', 'abdominalMass', 'abdominalHepatomegaly', 'abdominalSplen'),
      ...createNormalCodes('abdominalMbVoice', 'edemaLoLimb'),
      ...createEmptyTexts(
        'abdominalTendernessAbdescr',
        'abdominalMassAbdescr',
        'abdominalHepatomegalyAbdescr',
      ),
      ...createEmptyTexts(
        'abdominalDescr',
        'abdominalMbVoiceDescr',
        'dorPedisArteryPuls',
        'analExam',
        'anusAbDescr',
      ),
      ...createEmptyTexts('gynMagland', 'gynMaglandDescr', 'gynVulva', 'gynVulvaAbDescr', 'gynVagina'),
      ...createEmptyTexts(
        'gynVaginaAbDescr',
        'gynCervix',
        'gynCervixAbDescr',
        'gynUterineBd',
        'gynUterineBdAbdescr',
      ),
      ...createEmptyTexts('gynAnnex', 'gynAnnexAbdescr', 'phyExamOther'),
    },
  },
  treatmentData: {
    /** A hospital stay and a period of home care. Each gets an `id` when it is first saved with content. */
    treatmentHistorys: ['1', '2'].map((hospType) => ({
      id: '',
      hospType,
      ...createEmptyTexts('bedTime', 'withdrDate', 'reason', 'institDeprt', 'medicRecrdNum'),
    })),
    treatmentMadications: [{ id: '', ...blankDrug }],
    treatmentPreventions: [{ id: '', ...blankVaccination }],
  },
  healthy: {
    cerebrovascularDisease: noDiseaseCodes,
    kidneyDisease: noDiseaseCodes,
    heartDisease: noDiseaseCodes,
    vascularDisease: noDiseaseCodes,
    eyeDisease: noDiseaseCodes,
    chronicDisease: ['7'] as readonly string[],
    ...createNormalCodes('otherNeurologicalDisease', 'otherSystemicDiseases'),
    ...createEmptyTexts(
      'cerebrovascularDiseaseCode',
      'kidneyDiseaseCode',
      'heartDiseaseCode',
      'vascularDiseaseCode',
    ),
    ...createEmptyTexts('eyeDiseaseCode', 'chronicDiseaseCode', 'otherNeurologicalDiseaseCode'),
    ...createEmptyTexts('otherSystemicDiseasesCode'),
  },
  healthEvaluation: {
    ...createNormalCodes('hlthAssmt'),
    cerebrovascularDiseaseDesc: [''] as readonly string[],
    ...createEmptyLists('healthGuide'),
    riskControl: ['3', '4'] as readonly string[],
    ...createEmptyTexts('descr1', 'descr2', 'descr3', 'descr'),
  },
}

export type Checkup = typeof blankCheckup
type CheckupSection = keyof Checkup

export const checkupSections = Object.keys(blankCheckup) as CheckupSection[]

/** Returns the sections whose stored text can't be parsed. */
export const findDamagedSections = (row: Readonly<Record<string, unknown>>): CheckupSection[] =>
  checkupSections.filter((section) => row[section] && !parseRecord(row[section]))
