import { isBlank, toText } from '@/common/values'
import type { EcgReading } from '@/devices/types'
import type { Form, FormRecord } from '@/forms/types'
import type { ExamForm } from '../exam-form'

const NORMAL_CODE = '1'
const ABNORMAL_CODE = '2'
const NO_DIAGNOSIS_CODE = '3'

/** Matches phrases that don't affect the result. */
const NEUTRAL_PHRASE_PATTERN =
  /^(心电图(检查)?(示|提示)?|窦性心律(不?齐|整齐)?|心?电轴(不偏|正常)|心率|HR|bpm|次|分钟?)$/i
/** Matches phrases about the whole trace. A normal axis, for example, doesn't mean that the trace is normal. */
const NORMAL_TRACE_PATTERN =
  /^(心电图(检查)?|窦性心律)?在?((大致|基本)?正常(范围)?内?|(未见|未发现|没有|无)(明显|明确)?异常)(心电图|窦性心律)?$/
const ABNORMAL_PATTERN = /[不非欠]正常|(?<!(未见|未发现|没有|无)(明显|明确)?)异常/

/**
 * Returns the result code of a diagnosis, or an empty text if the doctor has to decide, such as about a suspected
 * abnormality.
 */
export function classifyDiagnosis(diagnosis: string): string {
  if (!diagnosis.trim()) return NO_DIAGNOSIS_CODE
  const phrases = diagnosis
    .split(/[^\p{L}?？]+/u)
    .filter((part) => part && !NEUTRAL_PHRASE_PATTERN.test(part))
  const certainPhrases = phrases.filter((phrase) => !/[疑?？]/.test(phrase))
  if (certainPhrases.some((phrase) => ABNORMAL_PATTERN.test(phrase))) return ABNORMAL_CODE
  const lastPhrase = phrases.at(-1) ?? ''
  // After other findings, "正常" may refer only to the last one.
  const isWholeTraceNormal =
    NORMAL_TRACE_PATTERN.test(lastPhrase) && (phrases.length === 1 || /^大致|心电图/.test(lastPhrase))
  return isWholeTraceNormal && certainPhrases.length === phrases.length ? NORMAL_CODE : ''
}

/**
 * Updates the result if the changed diagnosis implies a different one. An inconclusive diagnosis clears only a result
 * that came from the former diagnosis, not one that the doctor selected.
 */
function updateEcgResult(form: Form, diagnosis: unknown): void {
  const { diagnosisResult: lastResult } = form.state
  const newResult = classifyDiagnosis(toText(diagnosis))
  const isConclusive = newResult === NORMAL_CODE || newResult === ABNORMAL_CODE
  if (newResult !== lastResult && (isConclusive || form.record.electrocardiogramResult === lastResult))
    form.fill({ electrocardiogramResult: newResult })
  form.state.diagnosisResult = newResult
}

function rememberDiagnosisResult(form: Form): void {
  form.state.diagnosisResult = classifyDiagnosis(toText(form.record.electrocardiogramDec))
}

const blankTraceFindings = {
  autoDescr: '',
  ecg: '',
  ecgResDescr: '',
  electrocardiogramDec: '',
  electrocardiogramResult: NO_DIAGNOSIS_CODE,
}

export const ecgForm: ExamForm = {
  kind: 'ecgRecord',
  blank: { ...blankTraceFindings, pictPath: '' },
  dependentKeys: { pictPath: Object.keys(blankTraceFindings) },
  onLoaded: rememberDiagnosisResult,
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
          on: { input: updateEcgResult },
        },
      ],
    },
  ],
}

/**
 * Replaces the trace. Clears findings that were loaded together with the former trace, but not those that were entered
 * later.
 */
export function replaceTrace(form: Form, pictPath: string): void {
  const replacesStoredTrace = 'pictPath' in form.origins && !isBlank(form.record.pictPath)
  const isOutdated = (key: string) => replacesStoredTrace && key in form.origins
  const clearedEntries = Object.entries(blankTraceFindings).filter(([key]) => isOutdated(key))
  const isResultOutdated = isOutdated('electrocardiogramResult')
  form.fill({ ...Object.fromEntries(clearedEntries), pictPath })
  rememberDiagnosisResult(form)
  if (isResultOutdated) form.fill({ electrocardiogramResult: form.state.diagnosisResult })
}

/** Returns a line for each value of the reading, such as "HR: 72 bpm". */
export function describeEcgReading(reading: EcgReading): string {
  const toLines = (name: string, values: readonly (number | undefined)[], unit: string) =>
    values.some(Boolean) ? [`${name}: ${values.map((value) => value || '').join('/')}${unit}`] : []
  const { HeartRate, PWidth, PR_Interval, QRS_Duration, QT_Interval, QTc_Interval } = reading
  return [
    ...toLines('HR', [HeartRate], ' bpm'),
    ...toLines('P', [PWidth], 'ms'),
    ...toLines('PR', [PR_Interval], ' ms'),
    ...toLines('QRS', [QRS_Duration], ' ms'),
    ...toLines('QT/QTC', [QT_Interval, QTc_Interval], ' ms'),
    ...toLines('P/QRS/T', [reading.P_Axis, reading.QRS_Axis, reading.T_Axis], ' °'),
  ].join('\n')
}

export const ecgReadingToRecord = (reading: EcgReading): FormRecord => ({
  autoDescr: describeEcgReading(reading),
  electrocardiogramDec: reading.result ?? '',
  electrocardiogramResult: classifyDiagnosis(reading.result ?? ''),
  pictPath: reading.picture ?? '',
})
