/** What visits of all kinds ask for, and how the server's settings change it. */
import { isBlank } from '@/common/values'
import { isOn, type SettingName } from '@/config/settings'
import type { OptionListName } from '@/dictionary'
import { type Rules, required, requiredDay } from '@/forms/checks'
import { settingAt } from '@/forms/conditions'
import type { Form } from '@/forms/types'
import { INTERMITTENT } from './codes'

export const EVERY_VISIT: Rules = {
  residentName: required('姓名不能为空'),
  certNumId: required('身份证不能为空'),
  followupDate: requiredDay('请选择随访日期'),
  followupMeth: required('请选择随访方式'),
  visitEffect: required('请选择转归'),
  flupDocId: required('随访医生不能为空'),
  nextFlupDate: requiredDay('下次随访时间不能为空'),
}

/** A setting can spare the doctor a field. */
export function withoutDropped(form: Form, rules: Rules): Rules {
  const dropped = form.droppedKeys()
  return Object.fromEntries(Object.entries(rules).filter(([key]) => !dropped.includes(key)))
}

/** Answers by its name a further rule that the server has switched on, with its limits. */
export const switchesOf = (form: Form, setting: SettingName) => (name: string) => {
  const found = settingAt(form.settings(), `${setting}.${name}`) as Record<string, unknown> | undefined
  return isOn(found?.value) ? found : undefined
}

/** Whether the choice with this text is made, whatever its code. */
export const isChosen = (form: Form, key: string, list: OptionListName, text: string): boolean =>
  form.options(list).some((option) => option.text === text && option.value === form.record[key])

/** What the server can demand about drugs: a list of them under this key, and why they are taken irregularly. */
export const drugRules = (form: Form, switched: ReturnType<typeof switchesOf>, list: string): Rules => ({
  ...(switched(list) &&
    isChosen(form, 'treatment', 'treatList', '服药') && {
      [list]: required('治疗方式选用药时,请至少输入一个用药用量'),
    }),
  ...(switched('medicineNot') &&
    form.record.medicCompli === INTERMITTENT && {
      medicineNot: required('服药依从性为间断时，请选择不规律原因'),
    }),
})

/** A value or a limit that is missing is never reached. */
const toNumber = (value: unknown) => (isBlank(value) ? Number.NaN : Number(value))

export const isAtLeast = (value: unknown, limit: unknown) => toNumber(value) >= toNumber(limit)
export const isAtMost = (value: unknown, limit: unknown) => toNumber(value) <= toNumber(limit)
