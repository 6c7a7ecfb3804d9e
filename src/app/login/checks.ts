/*
 * Checks the login and synchronisation forms, and holds their errors for display. A check returns
 * an object with a message for each wrong field. useFormErrors runs it when isRight is called, and
 * again after changes while errors remain.
 */
import { shallowRef, watch } from 'vue'
import type { Credentials } from '@/api/credentials'
import type { SyncForm } from '@/sync/sync-form'

export type Errors<Fields> = { [Field in keyof Fields]?: string }

const LONGEST_ACCOUNT = 30

export function checkCredentials({ account, password, passwordMd5 }: Credentials): Errors<Credentials> {
  const errors: Errors<Credentials> = {}
  if (!account) errors.account = '请输入用户名'
  else if (account.length > LONGEST_ACCOUNT) errors.account = `账户长度在1到${LONGEST_ACCOUNT}个字符`
  if (!password && !passwordMd5) errors.password = '请输入正确的密码'
  return errors
}

export function checkSyncForm(form: SyncForm): Errors<SyncForm> {
  const errors: Errors<SyncForm> = checkCredentials(form)
  if (!form.posturl) errors.posturl = '请输入服务器地址'
  return errors
}

/** What is wrong with a form shows when somebody sends it, and goes as soon as it is mended. */
export function useFormErrors<Form extends object>(form: Form, check: (form: Form) => Errors<Form>) {
  const errors = shallowRef<Errors<Form>>({})
  // Counts keys, so a check must leave out a correct field: a key with the value undefined would
  // still count as an error.
  const hasErrors = () => Object.keys(errors.value).length > 0
  const checkNow = () => {
    errors.value = check(form)
    return !hasErrors()
  }
  watch(form, () => {
    if (hasErrors()) checkNow()
  })
  return { errors, isRight: checkNow }
}
