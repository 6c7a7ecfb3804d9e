/** Defines a blank archive, and converts the lists of an archive to form fields and back. */
import { toRecords, toText } from '@/common/values'
import { getDictionaryEntries } from '@/dictionary/dictionary-options'
import { hasDisease, type MedicalHistoryEntry } from '@/records/archive'
import { createEmptyTexts } from '@/records/blank'
import type { StoredRecord } from '@/records/stored-record'

/** The values of a blank archive. */
export const baseInfoData = {
  ...createEmptyTexts(
    'id',
    'compeleteRate',
    'residentName',
    'sex',
    'specPopClass',
    'infoNum',
    'certNumId',
    'birthDate',
  ),
  ...createEmptyTexts('phoneNum', 'company', 'contactName', 'contactTel', 'residentType', 'nation'),
  ...createEmptyTexts('permanentAdd', 'homePlaceNumber', 'permanentVillageCode'),
  ...createEmptyTexts('currentAdd', 'addressNumber', 'currentVillageCode'),
  permanentRegionCodes: [] as readonly string[],
  currentRegionCodes: [] as readonly string[],
  ...createEmptyTexts('eduLevel', 'occupation', 'marryStat', 'bldType', 'rhBlood'),
  ...createEmptyTexts('drugallergyHis', 'drugallergyHisOther', 'exposHis', 'paymethCode'),
  ...createEmptyTexts('respDoc', 'respDocName', 'createPer', 'createName', 'createInfoTime', 'orgId'),
  ...createEmptyTexts('divisionId', 'divisionName'),
  ...createEmptyTexts(
    'preIllness',
    'preSurgery',
    'preTrauma',
    'preTransfusion',
    'disability',
    'disabilityOther',
  ),
  basicInfoHistoryList: [] as readonly MedicalHistoryRow[],
  basicFamilyDiseaseList: [] as readonly FamilyDiseaseRow[],
  ...createEmptyTexts('fatherOther', 'motherOther', 'brotherOther', 'childrenOther'),
  ...createEmptyTexts('familyhistoryfather', 'familyhistorymother'),
  ...createEmptyTexts('familyhistorybrothersasisters', 'familyhistorychildren'),
  ...createEmptyTexts('geneticDisease', 'geneticNames'),
  fillOrNot: 'n',
  ...createEmptyTexts('kitchExhaustEquip', 'fuelType', 'fuelTypeOther', 'drnkWater', 'drnkWaterOther'),
  ...createEmptyTexts('toilet', 'poultryCorral'),
}

interface MedicalHistoryRow extends MedicalHistoryEntry {
  historyType?: string
  historyHave?: string | null
  descr?: string
  [field: string]: unknown
}

interface FamilyDiseaseRow {
  familyMember: string
  diseaseCode?: string
  [field: string]: unknown
}

export interface DictionaryDisease {
  code: string
  name: string
}

/** Returns an empty list until the dictionary is downloaded. */
export const getDictionaryDiseases = (): DictionaryDisease[] =>
  getDictionaryEntries('pre_illness').map(({ dictKey, dictValue }) => ({ code: dictKey, name: dictValue }))

/**
 * Operations, injuries and transfusions, each with two lines in the form. `key` stores whether there were any, and
 * `code` identifies their rows in the medical history.
 */
export const MEDICAL_EVENTS = [
  { key: 'preSurgery', options: 'presurgery', code: '0302', name: '手术' },
  { key: 'preTrauma', options: 'pretrauma', code: '0602', name: '外伤' },
  { key: 'preTransfusion', options: 'pretransfusion', code: '0402', name: '输血' },
] as const

export const RELATIVES = [
  { code: '07', name: '父亲', options: 'sffatherList', other: 'fatherOther' },
  { code: '08', name: '母亲', options: 'sfmotherList', other: 'motherOther' },
  { code: '09', name: '兄弟姐妹', options: 'sfbrothersList', other: 'brothersOther' },
  { code: '10', name: '子女', options: 'sfchildrenList', other: 'childrensOther' },
] as const

/** Two keys for the same value. Stored archives have either of them, so both are written. */
const EQUIVALENT_KEYS = [
  ['brothersOther', 'brotherOther'],
  ['childrensOther', 'childrenOther'],
] as const

/** Returns the form's keys for a disease. Keys with a dot aren't stored. */
export const getDiseaseKeys = (code: string) => ({
  tick: `disease.${code}.have`,
  date: `disease.${code}.date`,
  name: `disease.${code}.text`,
})
export const getMedicalEventKeys = (code: string, line: number) => ({
  name: `event.${code}.${line}.name`,
  date: `event.${code}.${line}.date`,
})
export const getFamilyHistoryKey = (code: string) => `relative.${code}`

const EVENT_LINE_INDEXES = [0, 1] as const

/**
 * Returns whether to tick the disease's checkbox. In rows without `historyHave`, an ID or a value means that the
 * resident has the disease.
 */
const isDiseaseTicked = (row: MedicalHistoryRow | undefined): boolean =>
  row !== undefined &&
  (row.historyHave === undefined || row.historyHave === null
    ? hasDisease([row], toText(row.historyName))
    : ['有', ''].includes(row.historyHave))

/** Adds a form field for each value in the archive's lists. */
export function archiveToFields(record: StoredRecord, diseases: readonly DictionaryDisease[]): StoredRecord {
  const medicalHistory = toRecords<MedicalHistoryRow>(record.basicInfoHistoryList)
  const familyDiseases = toRecords<FamilyDiseaseRow>(record.basicFamilyDiseaseList)
  const formFields: StoredRecord = {}
  for (const { code, name } of diseases) {
    const keys = getDiseaseKeys(code)
    const row = medicalHistory.findLast(({ historyName }) => historyName === code)
    formFields[keys.tick] = isDiseaseTicked(row)
    formFields[keys.date] = isDiseaseTicked(row) ? toText(row?.definiteDate) : ''
    if (name === '其他') formFields[keys.name] = row?.descr === name ? '' : toText(row?.descr)
  }
  for (const { code } of MEDICAL_EVENTS) {
    const rows = medicalHistory.filter(({ historyName }) => historyName === code)
    for (const line of EVENT_LINE_INDEXES) {
      const keys = getMedicalEventKeys(code, line)
      formFields[keys.name] = toText(rows[line]?.descr)
      formFields[keys.date] = toText(rows[line]?.definiteDate)
    }
  }
  for (const { code } of RELATIVES) {
    const row = familyDiseases.find(({ familyMember }) => familyMember === code)
    formFields[getFamilyHistoryKey(code)] = toText(row?.diseaseCode)
  }
  for (const [formKey, otherKey] of EQUIVALENT_KEYS)
    formFields[formKey] = record[formKey] || record[otherKey] || ''
  return { ...record, ...formFields }
}

/**
 * Writes the form fields back to the archive's lists. Rows without a field are kept, such as a third operation or a
 * disease that the dictionary lacks.
 */
export function formToArchive(
  fields: StoredRecord,
  diseases: readonly DictionaryDisease[],
  /** The doctor has answered that there are no diseases. This marks the rows of all diseases as disabled. */
  hasNoDiseases = false,
): StoredRecord {
  const archiveValues = Object.fromEntries(Object.entries(fields).filter(([key]) => !key.includes('.')))
  const medicalHistory = toRecords<MedicalHistoryRow>(archiveValues.basicInfoHistoryList)
  const familyDiseases = toRecords<FamilyDiseaseRow>(archiveValues.basicFamilyDiseaseList)
  const codesInForm: readonly string[] = [...diseases, ...MEDICAL_EVENTS].map(({ code }) => code)

  const diseaseRows = diseases.flatMap(({ code, name }): MedicalHistoryRow[] => {
    const keys = getDiseaseKeys(code)
    const isTicked = fields[keys.tick] === true
    // Drops the stored rows of a deselected disease, because any row with an `id` counts as an existing disease.
    const storedRows = isTicked ? medicalHistory.filter(({ historyName }) => historyName === code) : []
    const shownRow = storedRows.at(-1)
    return [
      ...storedRows.slice(0, -1),
      {
        ...shownRow,
        historyType: '02',
        historyName: code,
        descr: toText(name === '其他' ? fields[keys.name] : shownRow?.descr) || name,
        historyHave: isTicked ? '有' : '无',
        value: isTicked ? ['有'] : [],
        definiteDate: isTicked ? toText(fields[keys.date]) : '',
        text: name,
        data: { value: '有', text: name, disable: hasNoDiseases },
      },
    ]
  })
  const eventRows = MEDICAL_EVENTS.flatMap(({ code }) => {
    const storedRows = medicalHistory.filter(({ historyName }) => historyName === code)
    const formRows = EVENT_LINE_INDEXES.map((line): MedicalHistoryRow => {
      const keys = getMedicalEventKeys(code, line)
      const [descr, definiteDate] = [toText(fields[keys.name]), toText(fields[keys.date])]
      return {
        ...((descr || definiteDate) && storedRows[line]),
        historyName: code,
        historyType: code.slice(0, 2),
        descr,
        definiteDate,
        value: ['有'],
      }
    })
    return [...formRows, ...storedRows.slice(EVENT_LINE_INDEXES.length)]
  })

  return {
    ...archiveValues,
    ...Object.fromEntries(
      EQUIVALENT_KEYS.map(([formKey, otherKey]) => [otherKey, archiveValues[formKey] ?? '']),
    ),
    basicInfoHistoryList: [
      ...diseaseRows,
      ...eventRows,
      ...medicalHistory.filter(({ historyName }) => !codesInForm.includes(toText(historyName))),
    ],
    basicFamilyDiseaseList: [
      ...RELATIVES.map(({ code, name }) => ({
        label: name,
        descr: '',
        ...familyDiseases.find(({ familyMember }) => familyMember === code),
        familyMember: code,
        diseaseCode: toText(fields[getFamilyHistoryKey(code)]),
      })),
      ...familyDiseases.filter(({ familyMember }) => !RELATIVES.some(({ code }) => code === familyMember)),
    ],
  }
}
