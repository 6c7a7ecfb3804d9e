/** Templates: named sets of answers. There is a preset for each constitution, and doctors add their own. */
import { requestMedicineTemplates } from '@/api/endpoints'
import type { ApiReply } from '@/api/request'
import { toRecords, toText } from '@/common/values'
import { getAnswerValues } from '@/forms/questions/questionnaire'
import type { Form, FormRecord } from '@/forms/types'
import { platform } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import { formToConstitutionRow } from './record'
import { constitutionQuestions, evaluateAnswers } from './scoring'

const TEMPLATES_KEY = 'oldMenTcmMouldList'
/**
 * Storage key of the template versions that this device has sent to the server or received from it. Replacing one of
 * them with a later version needs no confirmation.
 */
const SYNCED_VERSIONS_KEY = 'oldMenTcmMouldExchanged'

export interface ConstitutionTemplate extends FormRecord {
  /** When the template was created or last updated, in ms, rounded down to a second. Several can have the same time. */
  idml: number
  titleml: string
}

/** Scores by question number. All other questions have the score 1. */
type PresetScores = Readonly<Record<number, number>>

// biome-ignore format: one line per template is easier to read
const PRESET_SCORES: readonly [titleml: string, idml: number, answers: PresetScores][] = [
  ['气虚质', 1669969275000, { 1: 2, 2: 4, 3: 3, 4: 3, 14: 3, 31: 4 }],
  ['平和质', 1669969460000, { 1: 5 }],
  ['阳虚质', 1669968728000, { 1: 2, 11: 4, 12: 3, 13: 4, 29: 4 }],
  ['阴虚质', 1669969045000, { 1: 5, 10: 4, 21: 4, 26: 4, 31: 4 }],
  ['痰湿质', 1669969165000, { 1: 4, 9: 2, 16: 3, 28: 2, 31: 4, 32: 4 }],
  ['湿热质', 1669969219000, { 1: 4, 23: 4, 25: 3, 27: 3 }],
  ['血瘀质', 1669969339000, { 1: 4, 19: 3, 22: 3, 24: 3, 31: 4, 33: 4 }],
  ['气郁质', 1669969389000, { 1: 4, 5: 4, 6: 3, 7: 4, 8: 3, 31: 4 }],
  ['特禀质', 1669969443000, { 1: 4, 15: 4, 17: 3, 18: 3, 20: 4, 31: 4 }],
]

const presetTemplates: readonly ConstitutionTemplate[] = PRESET_SCORES.map(([titleml, idml, answers]) => ({
  ...Object.assign(
    {},
    ...constitutionQuestions.map((question) => getAnswerValues(question, answers[question.number] ?? 1)),
  ),
  titleml,
  idml,
}))

/** Presets come with the application. A doctor's own template hides the preset of the same name. */
export const isPreset = (template: ConstitutionTemplate): boolean => presetTemplates.includes(template)

/** Returns false for damaged entries. They are skipped, so that the other templates stay available. */
const isTemplate = (entry: FormRecord): entry is ConstitutionTemplate =>
  typeof entry.titleml === 'string' && constitutionQuestions.some(({ key }) => typeof entry[key] === 'number')

const parseTemplates = (textOrList: unknown): ConstitutionTemplate[] =>
  toRecords(typeof textOrList === 'string' ? parseExactJson(textOrList) : textOrList).filter(isTemplate)

const writeTemplates = (templates: readonly ConstitutionTemplate[]) =>
  platform.storage.set(TEMPLATES_KEY, JSON.stringify(templates.filter((template) => !isPreset(template))))

/** Returns the presets that the doctor hasn't replaced, followed by the stored templates. */
export function readTemplates(): ConstitutionTemplate[] {
  const storedTemplates = parseTemplates(platform.storage.get(TEMPLATES_KEY))
  const titles = new Set(storedTemplates.map(({ titleml }) => titleml))
  return [...presetTemplates.filter(({ titleml }) => !titles.has(titleml)), ...storedTemplates]
}

/** Omits what identifies the resident, because other doctors may use the template. */
function createTemplate(record: FormRecord, titleml: string): ConstitutionTemplate {
  const {
    id: _,
    barcodeNum: __,
    certNumId: ___,
    residentName: ____,
    ...row
  } = formToConstitutionRow(record) as FormRecord
  for (const key of ['assesTime', 'examDateTamp', 'sex', 'age']) delete row[key]
  return { ...row, titleml, idml: Math.floor(Date.now() / 1000) * 1000 }
}

export const addTemplate = (record: FormRecord, titleml: string) =>
  writeTemplates([...readTemplates(), createTemplate(record, titleml)])

/** Replaces all templates with this title, presets included. Returns false if there are none. */
export function replaceTemplate(record: FormRecord, titleml: string): boolean {
  const templates = readTemplates()
  const hasTitle = (template: ConstitutionTemplate) => template.titleml === titleml
  writeTemplates(
    templates.map((template) => (hasTitle(template) ? createTemplate(record, titleml) : template)),
  )
  return templates.some(hasTitle)
}

/** Deletes one template, even if others have the same title and were updated together with it. */
export function deleteTemplate({ titleml, idml }: ConstitutionTemplate): void {
  const templates = readTemplates()
  const deletedIndex = templates.findIndex(
    (template) => template.titleml === titleml && template.idml === idml,
  )
  writeTemplates(templates.filter((_, index) => index !== deletedIndex))
}

/** Omits questions that the template doesn't answer, so that the form keeps their answers. */
export const getTemplateAnswers = (template: ConstitutionTemplate): FormRecord =>
  Object.assign(
    {},
    ...constitutionQuestions
      .filter(({ key }) => typeof template[key] === 'number')
      .map((question) => getAnswerValues(question, template[question.key])),
  )

/** Marks values as copied, but shows no origin beside them. */
const TEMPLATE_ORIGIN = { text: '', day: '' }

/** The values are marked as copied, so that they don't overwrite those of a record that the resident already has. */
export function applyTemplate(form: Form, template: ConstitutionTemplate): void {
  const fillAsCopied = (answers: FormRecord) =>
    form.fill(answers, Object.fromEntries(Object.keys(answers).map((key) => [key, TEMPLATE_ORIGIN])))
  fillAsCopied(getTemplateAnswers(template))
  fillAsCopied(evaluateAnswers(form.record))
}

/** Also true for the doctor's own versions of presets, which aren't backed up. */
const hasPresetTitle = ({ titleml }: ConstitutionTemplate) =>
  PRESET_SCORES.some(([title]) => title === titleml)

const readTemplatesForBackup = () => readTemplates().filter((template) => !hasPresetTitle(template))

/** Returns the templates in the reply. The server has one list for all its users. */
function parseServerTemplates(reply: ApiReply | undefined): ConstitutionTemplate[] {
  const list = typeof reply?.data === 'string' ? parseExactJson(reply.data) : reply?.data
  return String(reply?.code) === '200' && Array.isArray(list) ? parseTemplates(list) : []
}

const getVersionKey = ({ titleml, idml }: ConstitutionTemplate) => `${titleml} ${idml}`

const readSyncedVersions = () => (platform.storage.get(SYNCED_VERSIONS_KEY) as string[] | undefined) ?? []

const addSyncedVersions = (templates: readonly ConstitutionTemplate[]) =>
  platform.storage.set(SYNCED_VERSIONS_KEY, [
    ...new Set([...readSyncedVersions(), ...templates.map(getVersionKey)]),
  ])

/**
 * If replacing the current templates would lose some of them, or changes to them, asks the doctor for confirmation.
 * Returns whether to continue.
 */
function confirmTemplateLoss(
  currentTemplates: readonly ConstitutionTemplate[],
  newTemplates: readonly ConstitutionTemplate[],
  describeLoss: (names: string) => string,
): Promise<boolean> | boolean {
  const newVersions = new Set(newTemplates.map(getVersionKey))
  const newTitles = new Set(newTemplates.map(({ titleml }) => titleml))
  const syncedVersions = new Set(readSyncedVersions())
  const lostTemplates = currentTemplates.filter(
    (template) =>
      !newVersions.has(getVersionKey(template)) &&
      !(newTitles.has(template.titleml) && syncedVersions.has(getVersionKey(template))),
  )
  if (!lostTemplates.length) return true
  const lostTitles = lostTemplates.map(({ titleml }) => `“${titleml}”`).join('')
  return platform.feedback.ask({
    title: '提示',
    content: `${describeLoss(lostTitles)}，是否继续？`,
    confirm: '继续',
    destroys: true,
  })
}

/**
 * Backs up the doctor's own templates on the server. Returns a message, which is empty if the doctor has cancelled or
 * already knows why it failed.
 */
export async function backUpTemplates(): Promise<string> {
  const templates = readTemplatesForBackup()
  // An empty list would delete the templates that another device has backed up.
  if (!templates.length) return '没有自己保存的模板，无需备份'
  const currentReply = await requestMedicineTemplates('GET')
  const describeLoss = (names: string) => `服务器上的${names}没有恢复到本机，备份后不再有`
  if (
    !currentReply ||
    !(await confirmTemplateLoss(parseServerTemplates(currentReply), readTemplates(), describeLoss))
  )
    return ''
  const reply = await requestMedicineTemplates('POST', templates)
  if (String(reply?.code) === '200') addSyncedVersions(templates)
  return reply ? toText(reply.msg) || (String(reply.code) === '200' ? '备份成功' : '备份失败') : ''
}

/** Replaces the device's templates with those on the server. Returns a message like `backUpTemplates`. */
export async function recoverTemplates(): Promise<string> {
  const reply = await requestMedicineTemplates('GET')
  if (!reply) return ''
  if (String(reply.code) !== '200') return toText(reply.msg) || '恢复失败'
  const templates = parseServerTemplates(reply)
  if (!templates.length) return '服务器上没有可恢复的模板'
  const describeLoss = (names: string) => `本机的${names}没有备份到服务器，恢复后不再有`
  if (!(await confirmTemplateLoss(readTemplatesForBackup(), templates, describeLoss))) return ''
  const editedPresets = readTemplates().filter((template) => hasPresetTitle(template) && !isPreset(template))
  const hasNoEditedPreset = ({ titleml }: ConstitutionTemplate) =>
    !editedPresets.some((template) => template.titleml === titleml)
  const sortedTemplates = templates.toSorted((one, other) => Number(other.idml) - Number(one.idml))
  writeTemplates([...editedPresets, ...sortedTemplates.filter(hasNoEditedPreset)])
  addSyncedVersions(templates)
  return toText(reply.msg) || '恢复成功'
}
