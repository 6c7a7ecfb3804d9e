/*
 * Describes the lists of the treatment tab, which are hospital stays, home care, drugs and
 * vaccinations, in one table of blocks. A block holds what is needed to enter a row, to sum it up
 * in lines of text and to start a blank one. The tab's cards are derived from the same table and
 * contain just a slot for each list, while createRowFormDefinition turns a block's fields into the
 * form for a single row. Hospital stays and home care share a list and are told apart by
 * `hospType`.
 */
import { copyOptions, type OptionItem } from '@/dictionary'
import type { Card, FormDefinition, FormRecord } from '@/forms/types'
import { type CheckupCard, createTabCards } from '../cards'
import { blankDrug, blankVaccination } from '../record'

/** One of the lists on the tab "治疗情况", such as the drugs. */
export interface TreatmentBlock {
  title: string
  permission: string
  /** Name of the form's slot that shows the block. */
  name: string
  /**
   * The list's key within `treatmentData`. It doesn't identify a block, because two blocks use
   * 'treatmentHistorys'; `name` does.
   */
  listKey: 'treatmentHistorys' | 'treatmentMadications' | 'treatmentPreventions'
  fields: Card['fields']
  /** Returns the lines that describe a row in the list. */
  summary: (row: FormRecord) => string[]
  blank: FormRecord
  /**
   * Returns whether the block shows the row. Needed because hospital stays and home care are stored in the same list.
   */
  isHere?: (row: FormRecord) => boolean
}

/**
 * The codes come from the positions, '年' being '1' and '日' being '5'. Reordering the texts or
 * inserting one would change the meaning of codes already stored.
 */
const getTimeUnitOptions = (): OptionItem[] =>
  ['年', '季', '月', '周', '日'].map((text, index) => ({ value: String(index + 1), text }))

/** Converts the time unit of a drug from the library, which is a text or a code. */
export const toTimeUnitCode = (unit: unknown): string =>
  getTimeUnitOptions().find(({ value, text }) => [value, text].includes(String(unit)))?.value ?? ''

/**
 * Gives an empty text for a missing or unknown code, which the summaries then filter out.
 */
const getOptionText = (options: readonly OptionItem[], code: unknown) =>
  options.find(({ value }) => value === String(code))?.text ?? ''

/**
 * Callers build `text` before the check, so it may contain "undefined" when the value is missing;
 * it is dropped here in that case. One filled value is enough to keep it. A numeric 0 counts as
 * not filled, but the text '0' as filled.
 */
const getTextIfFilled = (text: string, ...values: unknown[]) => (values.some(Boolean) ? text : '')

const createHospitalStayBlock = (
  permission: string,
  name: string,
  title: string,
  stayType: string,
  [fromLabel, toLabel]: readonly [string, string],
): TreatmentBlock => ({
  title,
  permission,
  name,
  listKey: 'treatmentHistorys',
  fields: [
    { kind: 'date', label: fromLabel, key: 'bedTime' },
    { kind: 'date', label: toLabel, key: 'withdrDate' },
    { kind: 'text', label: '原因', key: 'reason', wide: true },
    { kind: 'text', label: '医疗机构名称', key: 'institDeprt' },
    { kind: 'text', label: '病案号', key: 'medicRecrdNum' },
  ],
  // A stay with only a start shows a dash for the end, as in '2024-01-02 至 —'. Without both dates
  // the first line is empty.
  summary: ({ bedTime, withdrDate, reason, institDeprt, medicRecrdNum }) => [
    getTextIfFilled(`${bedTime || '—'} 至 ${withdrDate || '—'}`, bedTime, withdrDate),
    [reason, institDeprt, medicRecrdNum].filter(Boolean).join(' · '),
  ],
  blank: {},
  // Compared as text, so 1 and '1' both match. A row without `hospType` belongs to neither block.
  isHere: ({ hospType }) => String(hospType) === stayType,
})

/**
 * The order here is also the order of the cards on the tab.
 */
export const treatmentBlocks: readonly TreatmentBlock[] = [
  createHospitalStayBlock('/hospitalhistory', 'hospital', '住院史', '1', ['入院时间', '出院时间']),
  createHospitalStayBlock('/familyhistory', 'sickbed', '家庭病床史', '2', ['建床时间', '撤床时间']),
  {
    title: '用药情况',
    permission: '/drugusage',
    name: 'drugs',
    listKey: 'treatmentMadications',
    fields: [
      { kind: 'slot', label: '药物名称', name: 'drugName', key: 'drugName', wide: true },
      { kind: 'slot', label: '用法', name: 'usages', key: 'usages', short: true },
      { kind: 'slot', label: '单位', name: 'unit', key: 'unit', short: true },
      { kind: 'number', label: '用药频次 每日', key: 'comsmpt', unit: '次', short: true },
      { kind: 'number', label: '用量 每次', key: 'medicFreque', parted: true, short: true },
      { kind: 'number', label: '用药时间', key: 'medicTime' },
      {
        kind: 'choice',
        label: '用药时间单位',
        key: 'medicTimeUnit',
        options: getTimeUnitOptions,
        clearable: true,
      },
      { kind: 'choice', label: '服药依从性', key: 'medicCompli', options: 'fuyaoList', clearable: true },
    ],
    // The name is the first line, and the filled details are joined into the second. With
    // `comsmpt` 3, `medicFreque` 2, `unit` '片', `medicTime` 2 and `medicTimeUnit` '3', and the
    // rest empty, it reads '每日 3 次，每次 2 片，2 月'. A unit without its number isn't shown.
    summary: ({ drugName, usages, comsmpt, medicFreque, unit, medicTime, medicTimeUnit, medicCompli }) => [
      String(drugName ?? ''),
      [
        usages,
        getTextIfFilled(`每日 ${comsmpt} 次`, comsmpt),
        getTextIfFilled(`每次 ${medicFreque} ${unit ?? ''}`, medicFreque),
        getTextIfFilled(`${medicTime} ${getOptionText(getTimeUnitOptions(), medicTimeUnit)}`, medicTime),
        getOptionText(copyOptions('fuyaoList'), medicCompli),
      ]
        .filter(Boolean)
        .join('，'),
    ],
    blank: blankDrug,
  },
  {
    title: '非免疫规划预防接种史',
    permission: '/inoculatehistory',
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

export const createRowFormDefinition = ({ fields }: TreatmentBlock): FormDefinition => ({
  cards: [{ title: '', fields }],
})

/**
 * The cards for hospital stays and home care get the same key, `treatmentData.treatmentHistorys`,
 * so only the slot name separates them.
 */
export const treatmentCards: readonly CheckupCard[] = createTabCards(
  '/treatment',
  treatmentBlocks.map(({ title, permission, name, listKey }) => ({
    title,
    permission,
    fields: [{ kind: 'slot', label: title, name, key: `treatmentData.${listKey}`, wide: true }],
  })),
)
