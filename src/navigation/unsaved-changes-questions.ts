/** Questions that the doctor answers before unsaved changes are lost. */
import { platform } from '@/platform'

/**
 * Resolves with "primary" to save and "secondary" to discard. `subject` names the form with the changes, if it isn't the
 * page itself.
 */
export function askUnsavedChanges(subject?: string): Promise<'primary' | 'secondary' | 'cancel'> {
  const saveOption = {
    answer: 'primary',
    label: subject ? '去保存' : '保存后退出',
    tip: subject ? `打开${subject}` : '先保存修改，再离开当前页',
    tone: 'primary',
  } as const
  const discardOption = {
    answer: 'secondary',
    label: '放弃修改',
    tip: '不保存，直接离开',
    tone: 'warning',
  } as const
  return platform.feedback.decide<'primary' | 'secondary'>({
    badge: '⚠️',
    title: '有未保存的修改',
    content: subject
      ? `${subject}还没有保存，离开后将丢失，请选择操作方式`
      : '离开当前页面将丢失这些修改，请选择操作方式',
    options: [saveOption, discardOption],
  })
}

export function askSaveBeforeSwitch(
  targetName: string,
  saveSupported: boolean,
  subject = '当前页面',
): Promise<'save' | 'discard' | 'cancel'> {
  const saveOption = {
    answer: 'save',
    label: '保存并切换',
    tip: `先保存当前修改，再进入「${targetName}」`,
    tone: 'primary',
  } as const
  const discardOption = {
    answer: 'discard',
    label: '不保存切换',
    tip: '放弃未保存的修改，直接进入',
    tone: 'warning',
  } as const
  return platform.feedback.decide<'save' | 'discard'>({
    badge: '⇄',
    title: `切换到「${targetName}」`,
    content: `${subject}有未保存的修改，请选择操作方式`,
    options: saveSupported ? [saveOption, discardOption] : [discardOption],
  })
}
