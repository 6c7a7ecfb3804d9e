import { archiveOptions } from './options/archive'
import { checkupOptions } from './options/checkup'
import { diabetesOptions } from './options/diabetes'
import { downloadOptions, tongbList } from './options/download'
import { examinationOptions } from './options/examination'
import { followUpOptions } from './options/follow-up'
import { householdOptions } from './options/household'
import { hypertensionOptions } from './options/hypertension'
import { lifestyleOptions } from './options/lifestyle'
import { medicalHistoryOptions } from './options/medical-history'
import { medicationOptions } from './options/medication'
import { usualTabMenus } from './tables/checkup-tabs'
import { tcmConsultation } from './tables/constitution-findings'
import { headerList, questionList } from './tables/constitution-questions'
import { dietaryConfig } from './tables/dietary-advice'
import { populationClasses } from './tables/population-classes'
import { oldMenZwGolf } from './tables/self-care'

const optionLists = {
  ...archiveOptions,
  ...medicalHistoryOptions,
  ...householdOptions,
  ...followUpOptions,
  ...medicationOptions,
  ...lifestyleOptions,
  ...hypertensionOptions,
  ...diabetesOptions,
  ...checkupOptions,
  ...examinationOptions,
  ...downloadOptions,
}

export type { OptionItem } from './options/option'
export type OptionListName = keyof typeof optionLists

/**
 * The option lists and fixed tables of all forms. Downloaded dictionaries replace whole lists, even while a form is
 * open. So a form copies its lists with `copyOptions`, and no code may change a list in place.
 */
export const partten = {
  ...optionLists,
  ...populationClasses,
  tongbList,
  usualTabMenus,
  oldMenZwGolf,
  headerList,
  questionList,
  tcmConsultation,
  dietaryConfig,
}

export function copyOptions<Name extends keyof typeof partten>(name: Name): (typeof partten)[Name] {
  return structuredClone(partten[name])
}
