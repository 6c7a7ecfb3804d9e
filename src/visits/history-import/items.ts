/** What an open form can take over from one earlier visit. */
import { safeDeepClone } from '@/common/clone'
import { isEmptyFor } from '@/common/emptiness'
import { type Form, type FormRecord, fieldWith } from '@/forms/types'
import { withNewRows } from '../form/medication/copied-rows'
import { IMPORT_FIELDS, type ImportField } from './fields'
import type { Places } from './place'
import { previewOf } from './preview'
import { RESERVED_FIELDS } from './reserved'
import { shownKeys, transfer } from './transfer'

export interface ImportItem {
  /** A field of `IMPORT_FIELDS`, or "same:" and the key of what only this kind of visit has. */
  canonical: string
  label: string
  group: string
  /** What the form's record takes over. */
  data: FormRecord
  preview: string
  /** The form holds a value there already. */
  overwrite: boolean
  /** Ticked before the doctor has looked. */
  ticked: boolean
}

/** These would date a new visit back, or pass old measurements and photographs off as today's. */
const UNTICKED: readonly string[] = [
  'followupDate',
  'nextFlupDate',
  'checkDate',
  'photo',
  'signature',
  'bp',
  'fastingGlucose',
  'postprandialGlucose',
]

/** What a visit notes without showing it on its form. */
const UNSEEN_LABELS: Record<string, string> = {
  auxiExamCode: '辅助检查编码',
  rate: '心率(次/分钟)',
  registerUser: '登记人员',
  registerUnit: '登记机构',
  inputUnit: '录入机构',
}

interface Names {
  canonical: string
  label: string
  group: string
}

const toItem = (form: Form, names: Names, data: FormRecord, keys: readonly string[]): ImportItem => ({
  ...names,
  data,
  preview: keys.map((key) => (key in data ? previewOf(form, key, data[key]) : '')).join('/'),
  overwrite: keys.some((key) => !isEmptyFor.import(form.record[key])),
  ticked: !UNTICKED.includes(names.canonical),
})

interface Resolution {
  /** Where the kind of the earlier visit keeps its values, and that of the open form. */
  source: Places
  target: Places
  sourceData: FormRecord
  /** The open form. */
  form: Form
}

export function resolveImportFields(resolution: Resolution): ImportItem[] {
  const { source, target, sourceData, form } = resolution
  const shared = Object.entries(IMPORT_FIELDS).flatMap(([group, fields]) =>
    Object.entries(fields).flatMap(([canonical, label]) => {
      const place = target[canonical as ImportField]
      const data = transfer(sourceData, source[canonical as ImportField], place)
      if (!Object.keys(data).length) return []
      return [toItem(form, { canonical, label, group }, data, shownKeys(place))]
    }),
  )
  if (source !== target) return shared

  const covered = new Set(shared.flatMap(({ data }) => Object.keys(data)))
  const own = Object.entries(sourceData)
    .filter(([key, value]) => !RESERVED_FIELDS.has(key) && !covered.has(key) && !isEmptyFor.import(value))
    .map(([key, value]) => {
      const label = fieldWith(form.table, key)?.field.label || UNSEEN_LABELS[key] || key
      return toItem(form, { canonical: `same:${key}`, label, group: '其他' }, { [key]: value }, [key])
    })
  return [...shared, ...own]
}

/** What the ticked items put into the form's record: copies, because the doctor goes on to edit them there. */
export function buildImportData(items: readonly ImportItem[], ticked: readonly string[]) {
  const fields = items.filter(({ canonical }) => ticked.includes(canonical))
  const values = fields.flatMap(({ data }) => Object.entries(safeDeepClone(data)))
  const data = withNewRows(Object.fromEntries(values))
  return { data, count: fields.length, fields }
}
