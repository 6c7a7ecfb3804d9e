/*
 * Finds wrong fields in the login and synchronisation forms, and holds the messages for display.
 * validate replaces the whole error object, which a shallowRef needs to notice a change, and
 * returns whether the form is correct.
 */
import { shallowRef, watch } from 'vue'
import type { Credentials } from '@/api/credentials'
import type { SyncForm } from '@/sync/sync-form'

export type FormErrors<Fields> = { [Field in keyof Fields]?: string }

const MAX_ACCOUNT_LENGTH = 30

export function checkCredentials({ account, password, passwordMd5 }: Credentials): FormErrors<Credentials> {
  const errors: FormErrors<Credentials> = {}
  if (!account) errors.account = '请输入用户名'
  else if (account.length > MAX_ACCOUNT_LENGTH) errors.account = `账户长度在1到${MAX_ACCOUNT_LENGTH}个字符`
  // Either form of the password is enough, so a stored hash passes with an empty password field.
  if (!password && !passwordMd5) errors.password = '请输入正确的密码'
  return errors
}

export function checkSyncForm(form: SyncForm): FormErrors<SyncForm> {
  const errors: FormErrors<SyncForm> = checkCredentials(form)
  if (!form.posturl) errors.posturl = '请输入服务器地址'
  return errors
}

/** Shows errors only after the doctor has submitted the form. They disappear as soon as they are corrected. */
export function useFormErrors<Form extends object>(form: Form, check: (form: Form) => FormErrors<Form>) {
  const errors = shallowRef<FormErrors<Form>>({})
  const hasErrors = () => Object.keys(errors.value).length > 0
  const validate = () => {
    errors.value = check(form)
    return !hasErrors()
  }
  // The form must be reactive. Until validate has found an error, typing doesn't run the check.
  watch(form, () => {
    if (hasErrors()) validate()
  })
  return { errors, validate }
}
