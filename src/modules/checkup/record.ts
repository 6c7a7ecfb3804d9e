/** The health check-up of elderly people. Its row keeps each of these sections in a column of its own. */
import { isBlank } from '@/common/values'
import { all, lists, texts } from '@/records/blank'
import { readRecord, type StoredRecord } from '@/records/stored'

/** Codes whose choice means that nothing was found. */
const normal = all('1')

const noDisease: readonly string[] = ['1']

/** Stored only once the doctor has filled them in. */
type Added<Key extends string> = Partial<Record<Key, string>>
const added = <Key extends string>(): Added<Key> => ({})

export const blankDrug = {
  ...texts('drugName', 'usages', 'comsmpt', 'medicFreque', 'unit'),
  ...texts('medicTime', 'medicTimeUnit', 'medicCompli'),
}
export const blankVaccination = texts('vaccName', 'inculatDate', 'inculatInstit')

/** A stay, a drug or a vaccination of which nothing is written. */
export const isBlankRow = ({ id: _, hospType: __, ...row }: StoredRecord): boolean =>
  Object.values(row).every(isBlank)

/**
 * Earlier versions gave both stays of a check-up one `id` before anything was written. It belongs to the one of which
 * something is.
 */
export const withOwnIds = (rows: readonly StoredRecord[]): StoredRecord[] =>
  rows.map((row) => {
    const isShared = rows.some((other) => other !== row && other.id === row.id)
    return isShared && isBlankRow(row) ? { ...row, id: '' } : row
  })

/** Nothing that is measured has a value before it is measured. */
export const blankCheckup = {
  comData: {
    comCheck: texts(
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
    comBloodPressure: texts(
      'bloodPressureLeft1',
      'bloodPressureLeft2',
      'bloodPressureRight1',
      'bloodPressureRight2',
    ),
    comSymptom: { ...lists('symptoms'), otherDesc: '', ...added<'symptomsRemark'>() },
    comAssessment: { elderSelfAssess: '1', ...texts('elderCognitive', 'elderEmotional', 'elderSelfCare') },
  },
  /** How well the resident manages alone. It has an `id` once that was assessed. */
  oldElderData: {
    ...texts('id', 'eatingResult', 'eatingScore', 'washResult', 'washScore', 'dressResult', 'dressScore'),
    ...texts('toiletResult', 'toiletScore', 'activityResult', 'activityScore', 'totalResult'),
    totolScore: 0,
    ...texts('assesDoc', 'assesDocId', 'assessTime'),
  },
  lifeData: {
    lifePhysicalExercise: texts('phyExerFrq', 'phyExerTime', 'phyExerStickTime', 'phyExerOtherForm'),
    lifeEatHabits: texts('eatingHabits'),
    lifeSmoke: {
      ...normal('smokingInfoStatus'),
      ...texts('smokingInfoDaily', 'smokingInfoStart', 'smokingInfoCess'),
    },
    lifeDrinkWine: {
      ...normal('drkInfoFrq'),
      ...texts('drkInfoVol', 'drkInfoAbsAge', 'drkInfoIsAbs', 'drkInfoIsAbsYear', 'drkInfoType'),
      ...texts('drkInfoTypeDesc'),
      ...added<'drkInfoStartDrk'>(),
    },
    lifeOde: {
      ...normal('factorsExposureHistoryAnyHarm'),
      ...texts('typeOfWork', 'workingSeniority', 'dust', 'dustMeasures', 'dustMeasuresExplain'),
      ...texts('radiate', 'radiateMeasures', 'physicalFactor', 'physicalFactorMeasures'),
      ...texts('chemicalSubstances', 'chemicalSubstancesMeasures', 'others', 'othersMeasures'),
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
      ...texts('toothType'),
      ...texts('toothLackLeftTop', 'toothLackRightTop', 'toothLackLeftBottom', 'toothLackRightBottom'),
      ...texts(
        'toothCariesLeftTop',
        'toothCariesRightTop',
        'toothCariesLeftBottom',
        'toothCariesRightBottom',
      ),
      ...texts('toothFalseLeftTop', 'toothFalseRightTop', 'toothFalseLeftBottom', 'toothFalseRightBottom'),
      // The third of them is the left eye's corrected vision, whatever its name says.
      ...texts('lelfEyeVision', 'rigthEyeVision', 'smokingInfoCess', 'rigthEyeVisionCor'),
      ...texts('fundus', 'abFundusDescr'),
      ...normal('skin', 'sclera', 'lymphNode'),
      ...texts('abSkinDescr', 'abScleralDescr', 'abLymphNodeDecr'),
    },
    peLungs: {
      ...normal('lungBarrelChst', 'lungRespiratorySds', 'lungRalph'),
      ...texts('lungRespiratoryDescr', 'lungRalphDescr'),
    },
    peHeart: { ...normal('heartRhythm', 'heartMurmur'), ...texts('heartRate', 'heartMurmurDescr') },
    peAbdomen: {
      ...normal('abdominalTenderness', 'abdominalMass', 'abdominalHepatomegaly', 'abdominalSplen'),
      ...normal('abdominalMbVoice', 'edemaLoLimb'),
      ...texts('abdominalTendernessAbdescr', 'abdominalMassAbdescr', 'abdominalHepatomegalyAbdescr'),
      ...texts('abdominalDescr', 'abdominalMbVoiceDescr', 'dorPedisArteryPuls', 'analExam', 'anusAbDescr'),
      ...texts('gynMagland', 'gynMaglandDescr', 'gynVulva', 'gynVulvaAbDescr', 'gynVagina'),
      ...texts('gynVaginaAbDescr', 'gynCervix', 'gynCervixAbDescr', 'gynUterineBd', 'gynUterineBdAbdescr'),
      ...texts('gynAnnex', 'gynAnnexAbdescr', 'phyExamOther'),
    },
  },
  treatmentData: {
    /** A hospital stay and a family sick-bed. Each has an `id` once something was written of it. */
    treatmentHistorys: ['1', '2'].map((hospType) => ({
      id: '',
      hospType,
      ...texts('bedTime', 'withdrDate', 'reason', 'institDeprt', 'medicRecrdNum'),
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
    ...texts('cerebrovascularDiseaseCode', 'kidneyDiseaseCode', 'heartDiseaseCode', 'vascularDiseaseCode'),
    ...texts('eyeDiseaseCode', 'chronicDiseaseCode', 'otherNeurologicalDiseaseCode'),
    ...texts('otherSystemicDiseasesCode'),
  },
  healthEvaluation: {
    ...normal('hlthAssmt'),
    cerebrovascularDiseaseDesc: [''] as readonly string[],
    ...lists('healthGuide'),
    riskControl: ['3', '4'] as readonly string[],
    ...texts('descr1', 'descr2', 'descr3', 'descr'),
  },
}

export type Checkup = typeof blankCheckup
type CheckupSection = keyof Checkup

export const checkupSections = Object.keys(blankCheckup) as CheckupSection[]

/** Those in which something stands that can't be read. */
export const damagedSections = (row: Readonly<Record<string, unknown>>): CheckupSection[] =>
  checkupSections.filter((section) => row[section] && !readRecord(row[section]))
