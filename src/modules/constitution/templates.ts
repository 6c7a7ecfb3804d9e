/** Sets of answers under a name: one for each constitution, and those that doctors keep for themselves. */
import { requestMedicineTemplates } from '@/api/endpoints'
import type { ApiReply } from '@/api/request'
import { toRecords, toText } from '@/common/values'
import { getAnswerValues } from '@/forms/questions/questionnaire'
import type { Form, FormRecord } from '@/forms/types'
import { platform } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import { formToConstitutionRow } from './record'
import { constitutionQuestions, evaluateAnswers } from './scoring'

const KEY = 'oldMenTcmMouldList'
/** Names with times of the versions that have been here and on the server: they can go where a newer one comes. */
const EXCHANGED_KEY = 'oldMenTcmMouldExchanged'

export interface ConstitutionTemplate extends FormRecord {
  /** When it was made, in whole seconds. */
  idml: number
  titleml: string
}

/** Every question is answered with 1 but these. */
type Answers = Readonly<Record<number, number>>

// biome-ignore format: a table reads best with a line for each template
const PRESETS: readonly [titleml: string, idml: number, answers: Answers][] = [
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

const presets: readonly ConstitutionTemplate[] = PRESETS.map(([titleml, idml, answers]) => ({
  ...Object.assign(
    {},
    ...constitutionQuestions.map((question) => getAnswerValues(question, answers[question.number] ?? 1)),
  ),
  titleml,
  idml,
}))

/** They come with the application, and come back when a doctor's own one of that name is deleted. */
export const isPreset = (template: ConstitutionTemplate): boolean => presets.includes(template)

/** One that can't be read costs that one only. */
const isTemplate = (one: FormRecord): one is ConstitutionTemplate =>
  typeof one.titleml === 'string' && constitutionQuestions.some(({ key }) => typeof one[key] === 'number')

const listOf = (stored: unknown): ConstitutionTemplate[] =>
  toRecords(typeof stored === 'string' ? parseExactJson(stored) : stored).filter(isTemplate)

const keep = (templates: readonly ConstitutionTemplate[]) =>
  platform.storage.set(KEY, JSON.stringify(templates.filter((one) => !isPreset(one))))

/** The presets that nobody has replaced come first. */
export function readTemplates(): ConstitutionTemplate[] {
  const stored = listOf(platform.storage.get(KEY))
  const titles = new Set(stored.map(({ titleml }) => titleml))
  return [...presets.filter(({ titleml }) => !titles.has(titleml)), ...stored]
}

/** Whom the answers were about is nobody's business who uses them. */
function templateOf(record: FormRecord, titleml: string): ConstitutionTemplate {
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
  keep([...readTemplates(), templateOf(record, titleml)])

/** All of this name; answers false when there are none. A preset gives way to the doctor's own version. */
export function replaceTemplate(record: FormRecord, titleml: string): boolean {
  const templates = readTemplates()
  const isWanted = (one: ConstitutionTemplate) => one.titleml === titleml
  keep(templates.map((one) => (isWanted(one) ? templateOf(record, titleml) : one)))
  return templates.some(isWanted)
}

export const deleteTemplate = ({ idml }: ConstitutionTemplate) =>
  keep(readTemplates().filter((one) => one.idml !== idml))

/** The template's answers. A question that it leaves open keeps its answer. */
export const getTemplateAnswers = (template: ConstitutionTemplate): FormRecord =>
  Object.assign(
    {},
    ...constitutionQuestions
      .filter(({ key }) => typeof template[key] === 'number')
      .map((question) => getAnswerValues(question, template[question.key])),
  )

const USUAL = { text: '', day: '' }

/** What it brings gives way to what the resident who is named next has answered that day. */
export function applyTemplate(form: Form, template: ConstitutionTemplate): void {
  const fill = (answers: FormRecord) =>
    form.fill(answers, Object.fromEntries(Object.keys(answers).map((key) => [key, USUAL])))
  fill(getTemplateAnswers(template))
  fill(evaluateAnswers(form.record))
}

/** Also the doctor's own version of one. The server gets only what has another name. */
const isOfPreset = ({ titleml }: ConstitutionTemplate) => PRESETS.some(([title]) => title === titleml)

const ownTemplates = () => readTemplates().filter((one) => !isOfPreset(one))

/** What the server keeps. It keeps one list for everybody who uses it. */
function keptIn(reply: ApiReply | undefined): ConstitutionTemplate[] {
  const kept = typeof reply?.data === 'string' ? parseExactJson(reply.data) : reply?.data
  return String(reply?.code) === '200' && Array.isArray(kept) ? listOf(kept) : []
}

const versionOf = ({ titleml, idml }: ConstitutionTemplate) => `${titleml} ${idml}`

const exchangedVersions = () => (platform.storage.get(EXCHANGED_KEY) as string[] | undefined) ?? []

const noteExchange = (templates: readonly ConstitutionTemplate[]) =>
  platform.storage.set(EXCHANGED_KEY, [...new Set([...exchangedVersions(), ...templates.map(versionOf)])])

/** One list takes the place of another. Asks when something is in the other alone, or was changed there, too. */
function mayReplace(
  others: readonly ConstitutionTemplate[],
  templates: readonly ConstitutionTemplate[],
  explain: (names: string) => string,
): Promise<boolean> | boolean {
  const stays = new Set(templates.map(versionOf))
  const titles = new Set(templates.map(({ titleml }) => titleml))
  const exchanged = new Set(exchangedVersions())
  const lost = others.filter(
    (one) => !stays.has(versionOf(one)) && !(titles.has(one.titleml) && exchanged.has(versionOf(one))),
  )
  if (!lost.length) return true
  const names = lost.map(({ titleml }) => `“${titleml}”`).join('')
  return platform.feedback.ask({
    title: '提示',
    content: `${explain(names)}，是否继续？`,
    confirm: '继续',
    destroys: true,
  })
}

/** Answers what came of it; nothing when the doctor knows that already. */
export async function backUpTemplates(): Promise<string> {
  const own = ownTemplates()
  // An empty list would take the place of what a former device has left there.
  if (!own.length) return '没有自己保存的模板，无需备份'
  const before = await requestMedicineTemplates('GET')
  const explain = (names: string) => `服务器上的${names}没有恢复到本机，备份后不再有`
  if (!before || !(await mayReplace(keptIn(before), readTemplates(), explain))) return ''
  const reply = await requestMedicineTemplates('POST', own)
  if (String(reply?.code) === '200') noteExchange(own)
  return reply ? toText(reply.msg) || (String(reply.code) === '200' ? '备份成功' : '备份失败') : ''
}

/** The server's templates take the place of those on the device. Answers as above. */
export async function recoverTemplates(): Promise<string> {
  const reply = await requestMedicineTemplates('GET')
  if (!reply) return ''
  if (String(reply.code) !== '200') return toText(reply.msg) || '恢复失败'
  const templates = keptIn(reply)
  if (!templates.length) return '服务器上没有可恢复的模板'
  const explain = (names: string) => `本机的${names}没有备份到服务器，恢复后不再有`
  if (!(await mayReplace(ownTemplates(), templates, explain))) return ''
  const ownPresets = readTemplates().filter((one) => isOfPreset(one) && !isPreset(one))
  const isNew = ({ titleml }: ConstitutionTemplate) => !ownPresets.some((one) => one.titleml === titleml)
  const latestFirst = templates.toSorted((one, other) => Number(other.idml) - Number(one.idml))
  keep([...ownPresets, ...latestFirst.filter(isNew)])
  noteExchange(templates)
  return toText(reply.msg) || '恢复成功'
}
