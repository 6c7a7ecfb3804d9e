/** What visits of all kinds ask for, and how the server's settings change it. */
import { isBlank } from '@/common/values'
import type { OptionListName } from '@/dictionary'
import { type Rules, required } from '@/forms/checks'
import { isOn, settingAt } from '@/forms/conditions'
import type { Form } from '@/forms/types'

export const EVERY_VISIT: Rules = {
  residentName: required('姓名不能为空'),
  certNumId: required('身份证不能为空'),
  followupDate: required('请选择随访日期'),
  followupMeth: required('请选择随访方式'),
  visitEffect: required('请选择转归'),
  flupDocId: required('随访医生不能为空'),
  nextFlupDate: required('下次随访时间不能为空'),
}

/** A setting can spare the doctor a field. */
export function withoutDropped(form: Form, rules: Rules): Rules {
  const dropped = form.droppedKeys()
  return Object.fromEntries(Object.entries(rules).filter(([key]) => !dropped.includes(key)))
}

/** Answers by its name a further rule that the server has switched on, with its limits. */
export const switchesOf = (form: Form, setting: string) => (name: string) => {
  const found = settingAt(form.settings(), `${setting}.${name}`) as Record<string, unknown> | undefined
  return isOn(found?.value) ? found : undefined
}

/** Whether the choice with this text is made, whatever its code. */
export const isChosen = (form: Form, key: string, list: OptionListName, text: string): boolean =>
  form.options(list).some((option) => option.text === text && option.value === form.record[key])

/** A value or a limit that is missing is never reached. */
const toNumber = (value: unknown) => (isBlank(value) ? Number.NaN : Number(value))

export const isAtLeast = (value: unknown, limit: unknown) => toNumber(value) >= toNumber(limit)
export const isAtMost = (value: unknown, limit: unknown) => toNumber(value) <= toNumber(limit)
