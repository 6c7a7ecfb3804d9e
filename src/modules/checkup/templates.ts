/** Answers that most check-ups share, kept under a name and laid over a new one. */
import { safeDeepClone } from '@/common/clone'
import { today } from '@/common/dates'
import { flatten, unflatten } from '@/common/flatten'
import { toRecords } from '@/common/values'
import { carryOver, getValueNature } from '@/forms/natures'
import { type Form, type FormRecord, keysOf } from '@/forms/types'
import { platform } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import { isSameValue } from '@/records/versions'
import type { CheckupKey } from './cards'
import { checkupForm } from './form'
import { createBlankCheckup } from './open'
import { blankCheckup, checkupSections } from './record'

const KEY = 'pushDatasMouldList'

/** Its answers stand in the sections of a check-up. */
export interface CheckupTemplate extends FormRecord {
  idml: number
  titleml: string
}

/** Somebody who is well. Nobody's check-up, so it can say more than a template that was made from one. */
const WELL: Partial<Record<CheckupKey, unknown>> = {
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

const usual: CheckupTemplate = { idml: 1725874819000, titleml: '正常模版', ...unflatten(WELL) }

function ownTemplates(): CheckupTemplate[] {
  const stored = platform.storage.get(KEY)
  return toRecords<CheckupTemplate>(typeof stored === 'string' ? parseExactJson(stored) : stored)
}

const keep = (templates: readonly CheckupTemplate[]) => platform.storage.set(KEY, JSON.stringify(templates))

export const isPreset = ({ idml }: CheckupTemplate): boolean => idml === usual.idml

export const readTemplates = (): CheckupTemplate[] => [usual, ...ownTemplates()]

/** What most residents would answer, too. The rest belongs to the one whose check-up it is. */
const usualAnswers = (record: FormRecord): FormRecord =>
  Object.fromEntries(Object.entries(record).filter(([key]) => getValueNature(checkupForm, key) === 'usual'))

export function saveTemplate(record: FormRecord, titleml: string): void {
  const templates = ownTemplates()
  const now = Math.floor(Date.now() / 1000) * 1000
  const idml = Math.max(now, ...templates.map((template) => template.idml + 1000))
  const parts = unflatten(safeDeepClone({ ...flatten(blankCheckup), ...usualAnswers(record) }))
  keep([...templates, { ...parts, idml, titleml }])
}

export const deleteTemplate = ({ idml }: CheckupTemplate): void =>
  keep(ownTemplates().filter((template) => template.idml !== idml))

function answersOf(template: CheckupTemplate): FormRecord {
  const sections = Object.fromEntries(checkupSections.map((section) => [section, template[section] ?? {}]))
  const answers = flatten(safeDeepClone(sections))
  return isPreset(template) ? answers : usualAnswers(answers)
}

/** What the doctor reads beside an answer that is from one. */
const TEMPLATE = '模版'

/**
 * Gives an open check-up the answers of a template, in place of those of the one before. Where the doctor has begun to
 * answer, the whole card stays as it is: its answers depend on each other.
 */
export function applyTemplate(form: Form, template: CheckupTemplate): void {
  const blank = createBlankCheckup()
  const isFromTemplate = (key: string) => form.origins[key]?.text === TEMPLATE
  const free = form.definition.cards
    .map((card) => card.fields.flatMap(keysOf))
    .filter((keys) => keys.every((key) => isFromTemplate(key) || isSameValue(form.record[key], blank[key])))
    .flat()
  const before = free.filter(isFromTemplate).map((key) => [key, blank[key]])
  const answers = Object.entries(answersOf(template)).filter(([key]) => free.includes(key))
  const { record, origins } = carryOver(form.definition, Object.fromEntries(answers), TEMPLATE, today())
  form.fill({ ...Object.fromEntries(before), ...record }, origins)
}
