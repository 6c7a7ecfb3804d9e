/** A resident's archive: what a new one starts with, and how its lists become fields of the form and lists again. */
import { toRecords, toText } from '@/common/values'
import { getDictionaryEntries } from '@/dictionary/dict-data'
import { type HistoryEntry, hasDisease } from '@/records/archive'
import { createEmptyTexts } from '@/records/blank'
import type { StoredRecord } from '@/records/stored'

/** A blank archive. What a new one knows already is added when it is opened. */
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
  basicInfoHistoryList: [] as readonly HistoryRow[],
  basicFamilyDiseaseList: [] as readonly FamilyRow[],
  ...createEmptyTexts('fatherOther', 'motherOther', 'brotherOther', 'childrenOther'),
  ...createEmptyTexts('familyhistoryfather', 'familyhistorymother'),
  ...createEmptyTexts('familyhistorybrothersasisters', 'familyhistorychildren'),
  ...createEmptyTexts('geneticDisease', 'geneticNames'),
  fillOrNot: 'n',
  ...createEmptyTexts('kitchExhaustEquip', 'fuelType', 'fuelTypeOther', 'drnkWater', 'drnkWaterOther'),
  ...createEmptyTexts('toilet', 'poultryCorral'),
}

interface HistoryRow extends HistoryEntry {
  historyType?: string
  historyHave?: string | null
  descr?: string
  [field: string]: unknown
}

interface FamilyRow {
  familyMember: string
  diseaseCode?: string
  [field: string]: unknown
}

export interface ListedDisease {
  code: string
  name: string
}

/** The diseases that the server's dictionary lists; none until it was downloaded. */
export const getListedDiseases = (): ListedDisease[] =>
  getDictionaryEntries('pre_illness').map(({ dictKey, dictValue }) => ({ code: dictKey, name: dictValue }))

/** What the archive keeps two lines for: the answer's key, the code of its rows, and what one is called. */
export const EVENTS = [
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

/** Archives exist with either spelling, so both are written. */
const SPELLINGS = [
  ['brothersOther', 'brotherOther'],
  ['childrensOther', 'childrenOther'],
] as const

/** Fields that stand for a row of a list have a dot in their name; the stored record has none of them. */
export const getDiseaseKeys = (code: string) => ({
  tick: `disease.${code}.have`,
  date: `disease.${code}.date`,
  name: `disease.${code}.text`,
})
export const getEventKeys = (code: string, line: number) => ({
  name: `event.${code}.${line}.name`,
  date: `event.${code}.${line}.date`,
})
export const getRelativeKey = (code: string) => `relative.${code}`

const LINES = [0, 1] as const

/** A row that doesn't say whether the resident has the disease is read as everywhere else. */
const isTicked = (row: HistoryRow | undefined): boolean =>
  row !== undefined &&
  (row.historyHave === undefined || row.historyHave === null
    ? hasDisease([row], toText(row.historyName))
    : ['有', ''].includes(row.historyHave))

/** The record with its lists as fields of the form. */
export function archiveToFields(record: StoredRecord, diseases: readonly ListedDisease[]): StoredRecord {
  const history = toRecords<HistoryRow>(record.basicInfoHistoryList)
  const family = toRecords<FamilyRow>(record.basicFamilyDiseaseList)
  const fields: StoredRecord = {}
  for (const { code, name } of diseases) {
    const keys = getDiseaseKeys(code)
    const row = history.findLast(({ historyName }) => historyName === code)
    fields[keys.tick] = isTicked(row)
    fields[keys.date] = isTicked(row) ? toText(row?.definiteDate) : ''
    if (name === '其他') fields[keys.name] = row?.descr === name ? '' : toText(row?.descr)
  }
  for (const { code } of EVENTS) {
    const rows = history.filter(({ historyName }) => historyName === code)
    for (const line of LINES) {
      const keys = getEventKeys(code, line)
      fields[keys.name] = toText(rows[line]?.descr)
      fields[keys.date] = toText(rows[line]?.definiteDate)
    }
  }
  for (const { code } of RELATIVES) {
    const row = family.find(({ familyMember }) => familyMember === code)
    fields[getRelativeKey(code)] = toText(row?.diseaseCode)
  }
  for (const [shown, other] of SPELLINGS) fields[shown] = record[shown] || record[other] || ''
  return { ...record, ...fields }
}

/**
 * The record with its lists made from the form's fields. Rows that the form has no field for stay: diseases that the
 * dictionary doesn't know, a second row of one disease, a third operation, other relatives.
 */
export function formToArchive(
  fields: StoredRecord,
  diseases: readonly ListedDisease[],
  /** The doctor said that there was no disease, which locks the ticks. */
  isHealthy = false,
): StoredRecord {
  const record = Object.fromEntries(Object.entries(fields).filter(([key]) => !key.includes('.')))
  const history = toRecords<HistoryRow>(record.basicInfoHistoryList)
  const family = toRecords<FamilyRow>(record.basicFamilyDiseaseList)
  const codes: readonly string[] = [...diseases, ...EVENTS].map(({ code }) => code)

  const diseaseRows = diseases.flatMap(({ code, name }): HistoryRow[] => {
    const keys = getDiseaseKeys(code)
    const have = fields[keys.tick] === true
    // A row that isn't ticked must not keep its identifier, by which readers take the disease for a fact.
    const rows = have ? history.filter(({ historyName }) => historyName === code) : []
    const shown = rows.at(-1)
    return [
      ...rows.slice(0, -1),
      {
        ...shown,
        historyType: '02',
        historyName: code,
        descr: toText(name === '其他' ? fields[keys.name] : shown?.descr) || name,
        historyHave: have ? '有' : '无',
        value: have ? ['有'] : [],
        definiteDate: have ? toText(fields[keys.date]) : '',
        text: name,
        data: { value: '有', text: name, disable: isHealthy },
      },
    ]
  })
  const eventRows = EVENTS.flatMap(({ code }) => {
    const stored = history.filter(({ historyName }) => historyName === code)
    const shown = LINES.map((line): HistoryRow => {
      const keys = getEventKeys(code, line)
      const [descr, definiteDate] = [toText(fields[keys.name]), toText(fields[keys.date])]
      return {
        ...((descr || definiteDate) && stored[line]),
        historyName: code,
        historyType: code.slice(0, 2),
        descr,
        definiteDate,
        value: ['有'],
      }
    })
    return [...shown, ...stored.slice(LINES.length)]
  })

  return {
    ...record,
    ...Object.fromEntries(SPELLINGS.map(([shown, other]) => [other, record[shown] ?? ''])),
    basicInfoHistoryList: [
      ...diseaseRows,
      ...eventRows,
      ...history.filter(({ historyName }) => !codes.includes(toText(historyName))),
    ],
    basicFamilyDiseaseList: [
      ...RELATIVES.map(({ code, name }) => ({
        label: name,
        descr: '',
        ...family.find(({ familyMember }) => familyMember === code),
        familyMember: code,
        diseaseCode: toText(fields[getRelativeKey(code)]),
      })),
      ...family.filter(({ familyMember }) => !RELATIVES.some(({ code }) => code === familyMember)),
    ],
  }
}
