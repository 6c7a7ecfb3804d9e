/** The health check-up of elderly people. Its row keeps each of these sections in a column of its own. */
import { isBlank } from '@/common/values'
import { createEmptyLists, createEmptyTexts, fillKeysWith } from '@/records/blank'
import { parseRecord, type StoredRecord } from '@/records/stored'

/** Codes whose choice means that nothing was found. */
const normal = fillKeysWith('1')

const noDisease: readonly string[] = ['1']

/** Stored only once the doctor has filled them in. */
type Added<Key extends string> = Partial<Record<Key, string>>
const added = <Key extends string>(): Added<Key> => ({})

export const blankDrug = {
  ...createEmptyTexts('drugName', 'usages', 'comsmpt', 'medicFreque', 'unit'),
  ...createEmptyTexts('medicTime', 'medicTimeUnit', 'medicCompli'),
}
export const blankVaccination = createEmptyTexts('vaccName', 'inculatDate', 'inculatInstit')

/** A stay, a drug or a vaccination of which nothing is written. */
export const isBlankRow = ({ id: _, hospType: __, ...row }: StoredRecord): boolean =>
  Object.values(row).every(isBlank)

/**
 * Earlier versions gave both stays of a check-up one `id` before anything was written. It belongs to the one of which
 * something is.
 */
export const withUniqueIds = (rows: readonly StoredRecord[]): StoredRecord[] =>
  rows.map((row) => {
    const isShared = rows.some((other) => other !== row && other.id === row.id)
    return isShared && isBlankRow(row) ? { ...row, id: '' } : row
  })

/** Nothing that is measured has a value before it is measured. */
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
    comSymptom: { ...createEmptyLists('symptoms'), otherDesc: '', ...added<'symptomsRemark'>() },
    comAssessment: {
      elderSelfAssess: '1',
      ...createEmptyTexts('elderCognitive', 'elderEmotional', 'elderSelfCare'),
    },
  },
  /** How well the resident manages alone. It has an `id` once that was assessed. */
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
      ...normal('smokingInfoStatus'),
      ...createEmptyTexts('smokingInfoDaily', 'smokingInfoStart', 'smokingInfoCess'),
    },
    lifeDrinkWine: {
      ...normal('drkInfoFrq'),
      ...createEmptyTexts('drkInfoVol', 'drkInfoAbsAge', 'drkInfoIsAbs', 'drkInfoIsAbsYear', 'drkInfoType'),
      ...createEmptyTexts('drkInfoTypeDesc'),
      ...added<'drkInfoStartDrk'>(),
    },
    lifeOde: {
      ...normal('factorsExposureHistoryAnyHarm'),
      ...createEmptyTexts('typeOfWork', 'workingSeniority', 'dust', 'dustMeasures', 'dustMeasuresExplain'),
      ...createEmptyTexts('radiate', 'radiateMeasures', 'physicalFactor', 'physicalFactorMeasures'),
      ...createEmptyTexts('chemicalSubstances', 'chemicalSubstancesMeasures', 'others', 'othersMeasures'),
      ...added<
        | 'radiateMeasuresExplain'
        | 'physicalFactorMeasuresExplain'
        | 'chemicalSubstancesMeasuresExplain'
        | 'othersMeasuresExplain'
      >(),
    },
  },
  peData: {
    peOrgan: {
      ...normal('organFuncOralLip', 'organFuncOralPharynx', 'hearing', 'motorFunc'),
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
      // The third of them is the left eye's corrected vision, whatever its name says.
      ...createEmptyTexts('lelfEyeVision', 'rigthEyeVision', 'smokingInfoCess', 'rigthEyeVisionCor'),
      ...createEmptyTexts('fundus', 'abFundusDescr'),
      ...normal('skin', 'sclera', 'lymphNode'),
      ...createEmptyTexts('abSkinDescr', 'abScleralDescr', 'abLymphNodeDecr'),
    },
    peLungs: {
      ...normal('lungBarrelChst', 'lungRespiratorySds', 'lungRalph'),
      ...createEmptyTexts('lungRespiratoryDescr', 'lungRalphDescr'),
    },
    peHeart: {
      ...normal('heartRhythm', 'heartMurmur'),
      ...createEmptyTexts('heartRate', 'heartMurmurDescr'),
    },
    peAbdomen: {
      ...normal('abdominalTenderness', 'abdominalMass', 'abdominalHepatomegaly', 'abdominalSplen'),
      ...normal('abdominalMbVoice', 'edemaLoLimb'),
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
    /** A hospital stay and a family sick-bed. Each has an `id` once something was written of it. */
    treatmentHistorys: ['1', '2'].map((hospType) => ({
      id: '',
      hospType,
      ...createEmptyTexts('bedTime', 'withdrDate', 'reason', 'institDeprt', 'medicRecrdNum'),
    })),
    treatmentMadications: [{ id: '', ...blankDrug }],
    treatmentPreventions: [{ id: '', ...blankVaccination }],
  },
  healthy: {
    cerebrovascularDisease: noDisease,
    kidneyDisease: noDisease,
    heartDisease: noDisease,
    vascularDisease: noDisease,
    eyeDisease: noDisease,
    chronicDisease: ['7'] as readonly string[],
    ...normal('otherNeurologicalDisease', 'otherSystemicDiseases'),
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
    ...normal('hlthAssmt'),
    cerebrovascularDiseaseDesc: [''] as readonly string[],
    ...createEmptyLists('healthGuide'),
    riskControl: ['3', '4'] as readonly string[],
    ...createEmptyTexts('descr1', 'descr2', 'descr3', 'descr'),
  },
}

export type Checkup = typeof blankCheckup
type CheckupSection = keyof Checkup

export const checkupSections = Object.keys(blankCheckup) as CheckupSection[]

/** Those in which something stands that can't be read. */
export const findDamagedSections = (row: Readonly<Record<string, unknown>>): CheckupSection[] =>
  checkupSections.filter((section) => row[section] && !parseRecord(row[section]))
