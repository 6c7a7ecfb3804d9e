/** Templates: named sets of usual answers that the doctor can fill into a check-up. */
import { safeDeepClone } from '@/common/clone'
import { today } from '@/common/dates'
import { flatten, unflatten } from '@/common/flatten'
import { toRecords } from '@/common/values'
import { getCarriedOverValues, getValueNature } from '@/forms/carry-over'
import { type Form, type FormRecord, keysOf } from '@/forms/types'
import { platform } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import { isSameValue } from '@/records/versions'
import type { CheckupKey } from './cards'
import { checkupForm } from './form'
import { createBlankCheckup } from './open'
import { blankCheckup, checkupSections } from './record'

const TEMPLATES_KEY = 'pushDatasMouldList'

/**
 * The answers are nested by section, as in a stored check-up. `idml` is the creation time, which identifies the
 * template.
 */
export interface CheckupTemplate extends FormRecord {
  idml: number
  titleml: string
}

/**
 * The preset's answers, for a healthy resident. Unlike templates made from a check-up, they can include measurements.
 */
const HEALTHY_ANSWERS: Partial<Record<CheckupKey, unknown>> = {
  'comData.comSymptom.symptoms': ['01'],
  'lifeData.lifePhysicalExercise.phyExerFrq': '1',
  'lifeData.lifePhysicalExercise.phyExerTime': '30',
  'lifeData.lifePhysicalExercise.phyExerStickTime': '1',
  'lifeData.lifePhysicalExercise.phyExerOtherForm': '散步',
  'lifeData.lifeEatHabits.eatingHabits': ['1'],
  'peData.peOrgan.toothType': ['1'],
  'peData.peOrgan.lelfEyeVision': '4.9',
  'peData.peOrgan.rigthEyeVision': '4.9',
}

const presetTemplate: CheckupTemplate = {
  idml: 1725874819000,
  titleml: '正常模版',
  ...unflatten(HEALTHY_ANSWERS),
}

function readCustomTemplates(): CheckupTemplate[] {
  const storedTemplates = platform.storage.get(TEMPLATES_KEY)
  return toRecords<CheckupTemplate>(
    typeof storedTemplates === 'string' ? parseExactJson(storedTemplates) : storedTemplates,
  )
}

const writeCustomTemplates = (templates: readonly CheckupTemplate[]) =>
  platform.storage.set(TEMPLATES_KEY, JSON.stringify(templates))

export const isPreset = ({ idml }: CheckupTemplate): boolean => idml === presetTemplate.idml

export const readTemplates = (): CheckupTemplate[] => [presetTemplate, ...readCustomTemplates()]

/** Omits what is specific to the resident, such as measurements. */
const pickUsualAnswers = (record: FormRecord): FormRecord =>
  Object.fromEntries(Object.entries(record).filter(([key]) => getValueNature(checkupForm, key) === 'usual'))

export function saveTemplate(record: FormRecord, titleml: string): void {
  const templates = readCustomTemplates()
  const now = Math.floor(Date.now() / 1000) * 1000
  const idml = Math.max(now, ...templates.map((template) => template.idml + 1000))
  const nestedAnswers = unflatten(safeDeepClone({ ...flatten(blankCheckup), ...pickUsualAnswers(record) }))
  writeCustomTemplates([...templates, { ...nestedAnswers, idml, titleml }])
}

export const deleteTemplate = ({ idml }: CheckupTemplate): void =>
  writeCustomTemplates(readCustomTemplates().filter((template) => template.idml !== idml))

function getTemplateAnswers(template: CheckupTemplate): FormRecord {
  const sections = Object.fromEntries(checkupSections.map((section) => [section, template[section] ?? {}]))
  const answers = flatten(safeDeepClone(sections))
  return isPreset(template) ? answers : pickUsualAnswers(answers)
}

/** Shown beside answers that come from a template. */
const TEMPLATE_ORIGIN = '模版'

/**
 * Replaces the answers of the last applied template with those of `template`. Cards in which the doctor has entered
 * something stay unchanged, because the answers in a card depend on each other.
 */
export function applyTemplate(form: Form, template: CheckupTemplate): void {
  const blankRecord = createBlankCheckup()
  const isFromTemplate = (key: string) => form.origins[key]?.text === TEMPLATE_ORIGIN
  const replaceableKeys = form.definition.cards
    .map((card) => card.fields.flatMap(keysOf))
    .filter((keys) =>
      keys.every((key) => isFromTemplate(key) || isSameValue(form.record[key], blankRecord[key])),
    )
    .flat()
  const resetEntries = replaceableKeys.filter(isFromTemplate).map((key) => [key, blankRecord[key]])
  const answerEntries = Object.entries(getTemplateAnswers(template)).filter(([key]) =>
    replaceableKeys.includes(key),
  )
  const { record, origins } = getCarriedOverValues(
    form.definition,
    Object.fromEntries(answerEntries),
    TEMPLATE_ORIGIN,
    today(),
  )
  form.fill({ ...Object.fromEntries(resetEntries), ...record }, origins)
}
