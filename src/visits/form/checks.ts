/** Validation rules that all kinds of visits share, and how the server's settings change them. */
import { isBlank } from '@/common/values'
import { isSettingOn, type SettingName } from '@/config/settings'
import type { OptionListName } from '@/dictionary'
import { required, requiredDay, type ValidationRules } from '@/forms/checks'
import { getSettingByPath } from '@/forms/conditions'
import type { Form } from '@/forms/types'
import { INTERMITTENT_MEDICATION_CODE } from './codes'

export const COMMON_VISIT_RULES: ValidationRules = {
  residentName: required('姓名不能为空'),
  certNumId: required('身份证不能为空'),
  followupDate: requiredDay('请选择随访日期'),
  followupMeth: required('请选择随访方式'),
  visitEffect: required('请选择转归'),
  flupDocId: required('随访医生不能为空'),
  nextFlupDate: requiredDay('下次随访时间不能为空'),
}

/** Omits the rules of fields that a setting hides. */
export function omitHiddenFieldRules(form: Form, rules: ValidationRules): ValidationRules {
  const hiddenKeys = form.droppedKeys()
  return Object.fromEntries(Object.entries(rules).filter(([key]) => !hiddenKeys.includes(key)))
}

/**
 * Returns a function that finds a rule in the server's settings by its name. The rule contains its limits. It is
 * undefined unless the server has switched it on.
 */
export const createServerRuleLookup = (form: Form, setting: SettingName) => (name: string) => {
  const rule = getSettingByPath(form.settings(), `${setting}.${name}`) as Record<string, unknown> | undefined
  return isSettingOn(rule?.value) ? rule : undefined
}

/** Compares the option's text, because its code depends on the server. */
export const isOptionSelected = (form: Form, key: string, list: OptionListName, text: string): boolean =>
  form.options(list).some((option) => option.text === text && option.value === form.record[key])

/** Returns the rules that the server can switch on: at least one drug, and a reason for irregular use. */
export const getDrugRules = (
  form: Form,
  findServerRule: ReturnType<typeof createServerRuleLookup>,
  drugListKey: string,
): ValidationRules => ({
  ...(findServerRule(drugListKey) &&
    isOptionSelected(form, 'treatment', 'treatList', '服药') && {
      [drugListKey]: required('治疗方式选用药时,请至少输入一个用药用量'),
    }),
  ...(findServerRule('medicineNot') &&
    form.record.medicCompli === INTERMITTENT_MEDICATION_CODE && {
      medicineNot: required('服药依从性为间断时，请选择不规律原因'),
    }),
})

/** Returns NaN for a missing value or limit, so that comparisons with it are false. */
const toNumberOrNaN = (value: unknown) => (isBlank(value) ? Number.NaN : Number(value))

export const isAtLeast = (value: unknown, limit: unknown) => toNumberOrNaN(value) >= toNumberOrNaN(limit)
export const isAtMost = (value: unknown, limit: unknown) => toNumberOrNaN(value) <= toNumberOrNaN(limit)
