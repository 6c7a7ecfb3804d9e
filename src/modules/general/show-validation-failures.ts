/*
 * Tells the doctor why a visit failed validation, in a toast if the text is short and otherwise in
 * a dialog. Failures are split by whether the field is empty in the form, and invalid values are
 * reported only when no failing field is empty.
 */
import { isEmptyFor } from '@/common/emptiness'
import { $toast } from '@/common/toast'
import { getFailureMessages, type ValidationFailure } from '@/forms/checks'
import type { Form } from '@/forms/types'
import { platform } from '@/platform'

/** Shorter than the form's labels, so that several fit into a toast. */
const fieldLabels: Record<string, string> = {
  residentName: '姓名',
  certNumId: '身份证号',
  followupDate: '随访日期',
  followupMeth: '随访方式',
  visitEffect: '转归',
  nextFlupDate: '下次随访日期',
  flupDocId: '随访医生',
  systolicPressure: '收缩压',
  diastolicPressure: '舒张压',
  heartRate: '心率',
  height: '身高',
  weight: '体重',
  smokingStatus: '吸烟情况',
  drinkingStatus: '饮酒情况',
  dailySmokNum: '日吸烟量',
  drinkDaily: '日饮酒量',
  exerciseFrequency: '运动频率',
  dietStatus: '饮食情况',
  sleepStatus: '睡眠情况',
  mentalState: '心理调整',
  obeyDoctor: '遵医行为',
  discomfortSymptoms: '近期不适症状',
}

/**
 * Three missing fields still fit into a toast; a fourth switches to the dialog.
 */
const TOAST_LABEL_LIMIT = 3

async function showMessagesUntilConfirmed(title: string, lines: readonly string[]): Promise<void> {
  await platform.feedback.ask({ title, content: lines.join('\n'), confirm: '知道了', cancel: false })
}

/** Shows only the empty fields first. Other failures follow once these are filled in. */
export async function showValidationFailures(
  form: Form,
  failures: readonly ValidationFailure[],
): Promise<void> {
  // Looks at the form's current value, not at the failure's message. A key without a short label
  // appears as it is.
  const missingLabels = failures
    .filter(({ key }) => isEmptyFor.locator(form.record[key]))
    .map(({ key }) => fieldLabels[key] ?? key)
  if (missingLabels.length > TOAST_LABEL_LIMIT)
    return showMessagesUntilConfirmed('以下必填项不能为空', missingLabels)
  if (missingLabels.length) return $toast(`请完善必填项：${missingLabels.join('、')}`)
  const messages = getFailureMessages(failures)
  if (messages.length > 1) return showMessagesUntilConfirmed('表单校验不通过', messages)
  // A single message passes through `join` unchanged, for example "收缩压要在50-220".
  $toast(messages.join())
}
