/** What visits of all kinds ask for, and how the server's settings change it. */
import { isBlank } from '@/common/values'
import { isSettingOn, type SettingName } from '@/config/settings'
import type { OptionListName } from '@/dictionary'
import { required, requiredDay, type ValidationRules } from '@/forms/checks'
import { getSettingByPath } from '@/forms/conditions'
import type { Form } from '@/forms/types'
import { INTERMITTENT_MEDICATION } from './codes'

export const COMMON_VISIT_RULES: ValidationRules = {
  residentName: required('姓名不能为空'),
  certNumId: required('身份证不能为空'),
  followupDate: requiredDay('请选择随访日期'),
  followupMeth: required('请选择随访方式'),
  visitEffect: required('请选择转归'),
  flupDocId: required('随访医生不能为空'),
  nextFlupDate: requiredDay('下次随访时间不能为空'),
}

/** A setting can spare the doctor a field. */
export function omitHiddenFieldRules(form: Form, rules: ValidationRules): ValidationRules {
  const dropped = form.droppedKeys()
  return Object.fromEntries(Object.entries(rules).filter(([key]) => !dropped.includes(key)))
}

/** Answers by its name a further rule that the server has switched on, with its limits. */
export const createServerRuleLookup = (form: Form, setting: SettingName) => (name: string) => {
  const found = getSettingByPath(form.settings(), `${setting}.${name}`) as Record<string, unknown> | undefined
  return isSettingOn(found?.value) ? found : undefined
}

/** Whether the choice with this text is made, whatever its code. */
export const isOptionSelected = (form: Form, key: string, list: OptionListName, text: string): boolean =>
  form.options(list).some((option) => option.text === text && option.value === form.record[key])

/** What the server can demand about drugs: a list of them under this key, and why they are taken irregularly. */
export const drugRules = (
  form: Form,
  switched: ReturnType<typeof createServerRuleLookup>,
  list: string,
): ValidationRules => ({
  ...(switched(list) &&
    isOptionSelected(form, 'treatment', 'treatList', '服药') && {
      [list]: required('治疗方式选用药时,请至少输入一个用药用量'),
    }),
  ...(switched('medicineNot') &&
    form.record.medicCompli === INTERMITTENT_MEDICATION && {
      medicineNot: required('服药依从性为间断时，请选择不规律原因'),
    }),
})

/** A value or a limit that is missing is never reached. */
const toNumber = (value: unknown) => (isBlank(value) ? Number.NaN : Number(value))

export const isAtLeast = (value: unknown, limit: unknown) => toNumber(value) >= toNumber(limit)
export const isAtMost = (value: unknown, limit: unknown) => toNumber(value) <= toNumber(limit)
