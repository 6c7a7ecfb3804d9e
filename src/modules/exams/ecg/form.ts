import { isBlank, toText } from '@/common/values'
import type { EcgReading } from '@/devices/types'
import type { Form, FormRecord } from '@/forms/types'
import type { ExamForm } from '../exam-form'

const NORMAL = '1'
const ABNORMAL = '2'
/** Nobody has said anything yet. */
const NONE = '3'

/** Said beside a verdict, these take nothing from it. */
const ASIDE = /^(心电图(检查)?(示|提示)?|窦性心律(不?齐|整齐)?|心?电轴(不偏|正常)|心率|HR|bpm|次|分钟?)$/i
/** Said of the whole trace. An axis that is normal says nothing of the rest. */
const ALL_NORMAL =
  /^(心电图(检查)?|窦性心律)?在?((大致|基本)?正常(范围)?内?|(未见|未发现|没有|无)(明显|明确)?异常)(心电图|窦性心律)?$/
const ABNORMALITY = /[不非欠]正常|(?<!(未见|未发现|没有|无)(明显|明确)?)异常/

/** What a diagnosis comes to; the empty text when only the doctor can say. A suspicion decides nothing. */
export function classifyDiagnosis(diagnosis: string): string {
  if (!diagnosis.trim()) return NONE
  const said = diagnosis.split(/[^\p{L}?？]+/u).filter((part) => part && !ASIDE.test(part))
  const certain = said.filter((part) => !/[疑?？]/.test(part))
  if (certain.some((part) => ABNORMALITY.test(part))) return ABNORMAL
  const last = said.at(-1) ?? ''
  // After other findings "正常" may be said of the last one alone.
  const isOfAll = ALL_NORMAL.test(last) && (said.length === 1 || /^大致|心电图/.test(last))
  return isOfAll && certain.length === said.length ? NORMAL : ''
}

/**
 * What the doctor has chosen stays until the diagnosis says something else than before. One that decides nothing takes
 * back only what it has said itself.
 */
function follow(form: Form, diagnosis: unknown): void {
  const { said } = form.state
  const now = classifyDiagnosis(toText(diagnosis))
  const isDecided = now === NORMAL || now === ABNORMAL
  if (now !== said && (isDecided || form.record.electrocardiogramResult === said))
    form.fill({ electrocardiogramResult: now })
  form.state.said = now
}

function noteWhatIsSaid(form: Form): void {
  form.state.said = classifyDiagnosis(toText(form.record.electrocardiogramDec))
}

const readFromTrace = {
  autoDescr: '',
  ecg: '',
  ecgResDescr: '',
  electrocardiogramDec: '',
  electrocardiogramResult: NONE,
}

export const ecgForm: ExamForm = {
  kind: 'ecgRecord',
  blank: { ...readFromTrace, pictPath: '' },
  foundWith: { pictPath: Object.keys(readFromTrace) },
  opened: noteWhatIsSaid,
  cards: [
    {
      title: '心电图',
      nature: 'measured',
      fields: [
        { kind: 'slot', label: '心电图', name: 'picture', key: 'pictPath', namesItself: true, wide: true },
        {
          kind: 'text',
          label: '智能分析结果',
          key: 'autoDescr',
          lines: 3,
          wide: true,
          placeholder: '智能分析结果',
        },
        { kind: 'choice', label: '提取诊断结果', key: 'electrocardiogramResult', options: 'yanliList' },
        {
          kind: 'text',
          label: '诊断结果报告',
          key: 'electrocardiogramDec',
          lines: 3,
          wide: true,
          placeholder: '诊断结果报告',
          on: { input: follow },
        },
      ],
    },
  ],
}

/** In place of a stored trace it takes away what was read from that one, but nothing that was written since. */
export function setTrace(form: Form, pictPath: string): void {
  const isReplaced = 'pictPath' in form.origins && !isBlank(form.record.pictPath)
  const isKnown = (key: string) => isReplaced && key in form.origins
  const outdated = Object.entries(readFromTrace).filter(([key]) => isKnown(key))
  const hasVerdict = isKnown('electrocardiogramResult')
  form.fill({ ...Object.fromEntries(outdated), pictPath })
  noteWhatIsSaid(form)
  if (hasVerdict) form.fill({ electrocardiogramResult: form.state.said })
}

/** The measures of a trace, a line each for what the device has found. */
export function describeEcgReading(reading: EcgReading): string {
  const line = (name: string, values: readonly (number | undefined)[], unit: string) =>
    values.some(Boolean) ? [`${name}: ${values.map((value) => value || '').join('/')}${unit}`] : []
  const { HeartRate, PWidth, PR_Interval, QRS_Duration, QT_Interval, QTc_Interval } = reading
  return [
    ...line('HR', [HeartRate], ' bpm'),
    ...line('P', [PWidth], 'ms'),
    ...line('PR', [PR_Interval], ' ms'),
    ...line('QRS', [QRS_Duration], ' ms'),
    ...line('QT/QTC', [QT_Interval, QTc_Interval], ' ms'),
    ...line('P/QRS/T', [reading.P_Axis, reading.QRS_Axis, reading.T_Axis], ' °'),
  ].join('\n')
}

export const ecgReadingToRecord = (reading: EcgReading): FormRecord => ({
  autoDescr: describeEcgReading(reading),
  electrocardiogramDec: reading.result ?? '',
  electrocardiogramResult: classifyDiagnosis(reading.result ?? ''),
  pictPath: reading.picture ?? '',
})
