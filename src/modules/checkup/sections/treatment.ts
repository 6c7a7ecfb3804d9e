import { copyOptions, type OptionItem } from '@/dictionary'
import type { Card, FormDefinition, FormRecord } from '@/forms/types'
import { type CheckupCard, createTabCards } from '../cards'
import { blankDrug, blankVaccination } from '../record'

export interface TreatmentBlock {
  title: string
  right: string
  /** The slot of the form in which it stands. */
  name: string
  listKey: 'treatmentHistorys' | 'treatmentMadications' | 'treatmentPreventions'
  fields: Card['fields']
  /** What a row says once it is filled in. */
  summary: (row: FormRecord) => string[]
  blank: FormRecord
  isHere?: (row: FormRecord) => boolean
}

const timeUnits = (): OptionItem[] =>
  ['年', '季', '月', '周', '日'].map((text, index) => ({ value: String(index + 1), text }))

/** The drug library has the unit in words, or as a code already. */
export const toTimeUnitCode = (unit: unknown): string =>
  timeUnits().find(({ value, text }) => [value, text].includes(String(unit)))?.value ?? ''

const nameIn = (options: readonly OptionItem[], code: unknown) =>
  options.find(({ value }) => value === String(code))?.text ?? ''

const given = (text: string, ...values: unknown[]) => (values.some(Boolean) ? text : '')

const stays = (
  right: string,
  name: string,
  title: string,
  type: string,
  [from, to]: readonly [string, string],
): TreatmentBlock => ({
  title,
  right,
  name,
  listKey: 'treatmentHistorys',
  fields: [
    { kind: 'date', label: from, key: 'bedTime' },
    { kind: 'date', label: to, key: 'withdrDate' },
    { kind: 'text', label: '原因', key: 'reason', wide: true },
    { kind: 'text', label: '医疗机构名称', key: 'institDeprt' },
    { kind: 'text', label: '病案号', key: 'medicRecrdNum' },
  ],
  summary: ({ bedTime, withdrDate, reason, institDeprt, medicRecrdNum }) => [
    given(`${bedTime || '—'} 至 ${withdrDate || '—'}`, bedTime, withdrDate),
    [reason, institDeprt, medicRecrdNum].filter(Boolean).join(' · '),
  ],
  blank: {},
  isHere: ({ hospType }) => String(hospType) === type,
})

export const treatmentBlocks: readonly TreatmentBlock[] = [
  stays('/hospitalhistory', 'hospital', '住院史', '1', ['入院时间', '出院时间']),
  stays('/familyhistory', 'sickbed', '家庭病床史', '2', ['建床时间', '撤床时间']),
  {
    title: '用药情况',
    right: '/drugusage',
    name: 'drugs',
    listKey: 'treatmentMadications',
    fields: [
      { kind: 'slot', label: '药物名称', name: 'drugName', key: 'drugName', wide: true },
      { kind: 'slot', label: '用法', name: 'usages', key: 'usages', short: true },
      { kind: 'slot', label: '单位', name: 'unit', key: 'unit', short: true },
      { kind: 'number', label: '用药频次 每日', key: 'comsmpt', unit: '次', short: true },
      { kind: 'number', label: '用量 每次', key: 'medicFreque', parted: true, short: true },
      { kind: 'number', label: '用药时间', key: 'medicTime' },
      { kind: 'choice', label: '用药时间单位', key: 'medicTimeUnit', options: timeUnits, clearable: true },
      { kind: 'choice', label: '服药依从性', key: 'medicCompli', options: 'fuyaoList', clearable: true },
    ],
    summary: ({ drugName, usages, comsmpt, medicFreque, unit, medicTime, medicTimeUnit, medicCompli }) => [
      String(drugName ?? ''),
      [
        usages,
        given(`每日 ${comsmpt} 次`, comsmpt),
        given(`每次 ${medicFreque} ${unit ?? ''}`, medicFreque),
        given(`${medicTime} ${nameIn(timeUnits(), medicTimeUnit)}`, medicTime),
        nameIn(copyOptions('fuyaoList'), medicCompli),
      ]
        .filter(Boolean)
        .join('，'),
    ],
    blank: blankDrug,
  },
  {
    title: '非免疫规划预防接种史',
    right: '/inoculatehistory',
    name: 'vaccines',
    listKey: 'treatmentPreventions',
    fields: [
      { kind: 'text', label: '名称', key: 'vaccName' },
      { kind: 'date', label: '接种日期', key: 'inculatDate' },
      { kind: 'text', label: '接种机构', key: 'inculatInstit' },
    ],
    summary: ({ vaccName, inculatDate, inculatInstit }) => [
      String(vaccName ?? ''),
      [inculatDate, inculatInstit].filter(Boolean).join(' · '),
    ],
    blank: blankVaccination,
  },
]

export const createBlockForm = ({ fields }: TreatmentBlock): FormDefinition => ({
  cards: [{ title: '', fields }],
})

export const treatment: readonly CheckupCard[] = createTabCards(
  '/treatment',
  treatmentBlocks.map(({ title, right, name, listKey }) => ({
    title,
    right,
    fields: [{ kind: 'slot', label: title, name, key: `treatmentData.${listKey}`, wide: true }],
  })),
)
