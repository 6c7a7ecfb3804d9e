/** Answers that most check-ups share, kept under a name and laid over a new one. */
import { safeDeepClone } from '@/common/clone'
import { today } from '@/common/dates'
import { flatten, unflatten } from '@/common/flatten'
import { isBlank, recordsOf } from '@/common/values'
import type { FormRecord } from '@/forms/types'
import { platform } from '@/platform'
import { parseExactly } from '@/platform/exact-json'
import { blankCheckup, checkupSections } from '@/records/checkup'
import { pressure, vital } from './sections/general-condition'

const KEY = 'pushDatasMouldList'

export interface CheckupTemplate extends FormRecord {
  idml: number
  titleml: string
}

const { comData, oldElderData, lifeData, peData, healthy, treatmentData, healthEvaluation } = blankCheckup

const usual: CheckupTemplate = {
  idml: 1725874819000,
  titleml: '正常模版',
  comData: { ...comData, comSymptom: { ...comData.comSymptom, symptoms: ['01'] } },
  oldElderData,
  lifeData: {
    ...lifeData,
    lifePhysicalExercise: {
      phyExerFrq: '1',
      phyExerTime: '30',
      phyExerStickTime: '1',
      phyExerOtherForm: '散步',
    },
    lifeEatHabits: { eatingHabits: ['1'] },
  },
  peData: {
    ...peData,
    peOrgan: { ...peData.peOrgan, toothType: ['1'], lelfEyeVision: '4.9', rigthEyeVision: '4.9' },
  },
  treatmentData,
  healthy,
  healthEvaluation,
}

function ownTemplates(): CheckupTemplate[] {
  const stored = platform.storage.get(KEY)
  return recordsOf<CheckupTemplate>(typeof stored === 'string' ? parseExactly(stored) : stored)
}

const keep = (templates: readonly CheckupTemplate[]) => platform.storage.set(KEY, JSON.stringify(templates))

export const isFixed = ({ idml }: CheckupTemplate): boolean => idml === usual.idml

export const readTemplates = (): CheckupTemplate[] => [usual, ...ownTemplates()]

export function saveTemplate(record: FormRecord, titleml: string): void {
  const templates = ownTemplates()
  const now = Math.floor(Date.now() / 1000) * 1000
  const idml = Math.max(now, ...templates.map((template) => template.idml + 1000))
  const parts = unflatten(safeDeepClone(record))
  const sections = Object.fromEntries(checkupSections.map((section) => [section, parts[section]]))
  keep([...templates, { ...sections, idml, titleml }])
}

export const removeTemplate = ({ idml }: CheckupTemplate): void =>
  keep(ownTemplates().filter((template) => template.idml !== idml))

/** What was measured and who assesses it belongs to this resident, and isn't taken from another one's check-up. */
const isOwn = (key: string): boolean =>
  [vital, pressure, 'peData.peHeart.heartRate', 'oldElderData.assesDoc'].some((own) => key.startsWith(own))

/** Only the id and the kind of stay are there before anything is filled in. */
const isEmptyRow = ({ id: _, hospType: __, ...row }: FormRecord) => Object.values(row).every(isBlank)

/** What the template puts into an open check-up. Drugs that are there stay, unless it brings others. */
export function fromTemplate(template: CheckupTemplate): FormRecord {
  const sections = Object.fromEntries(
    checkupSections.map((section) => [
      section,
      { ...blankCheckup[section], ...(template[section] as object) },
    ]),
  )
  const values = Object.entries(flatten(safeDeepClone(sections))).filter(
    ([key, value]) =>
      !isOwn(key) && !(key.startsWith('treatmentData.') && recordsOf(value).every(isEmptyRow)),
  )
  return { ...Object.fromEntries(values), 'oldElderData.assessTime': today() }
}
