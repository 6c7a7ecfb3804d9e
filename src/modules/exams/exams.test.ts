import { expect, it } from 'vitest'
import { getExamRecord, readExams, saveExam, searchExams } from '@/database/exam-entries'
import { useForm } from '@/forms/use-form'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import type { StoredRecord } from '@/records/stored'
import { classifyDiagnosis, describeEcgReading, ecgForm, setTrace } from './ecg/form'
import { extractAppendedNumber, extractInsertedNumber, readExamCode } from './exam-code'
import { createExamFormDefinition, type ExamForm, loadExam, mergeFindings } from './exam-form'
import { urineForm } from './urine/form'

it.each([
  ['', '3'],
  ['窦性心律，正常心电图', '1'],
  ['不正常心电图', '2'],
  ['窦性心律，正常', '1'],
  ['1.窦性心律 2.心率72次/分 3.大致正常', '1'],
  ['窦性心动过缓，大致正常心电图', '1'],
  ['未见明显异常', '1'],
  ['窦性心律，电轴不偏，未见明显异常', '1'],
  ['心电图检查未见异常', '1'],
  ['疑似急性心肌梗死，请立即转诊', ''],
  ['大致正常心电图，疑似陈旧性心肌梗死', ''],
  ['疑似房性早搏，异常', '2'],
  ['电轴正常，ST段明显压低', ''],
  ['正常窦性心律，ST段压低', ''],
  ['T波倒置，心率72次/分，正常', ''],
  ['与上次正常心电图相比，ST段抬高', ''],
  ['ST段未见异常，T波倒置', ''],
  ['电轴未见异常，异常Q波', '2'],
  ['窦性心动过缓', ''],
])('reads from the diagnosis "%s" whether the trace is normal', (diagnosis, code) =>
  expect(classifyDiagnosis(diagnosis)).toBe(code),
)

const NAME = btoa(String.fromCharCode(...new TextEncoder().encode('李秀英')))

it.each([
  [
    'QRCODE',
    `{'tjbh':'S01','name':'${NAME}','sfzh':'110105','age':72,'sex':'2'}`,
    { residentName: '李秀英', age: '72' },
  ],
  ['CODE128', ' S01 ', { barcodeNum: 'S01' }],
  ['QRCODE', '{"tjbh":20260305000000017,"sfzh":110105194912310021}', { certNumId: '110105194912310021' }],
  ['QRCODE', 'https://example.com', undefined],
  ['QRCODE', `{"tjbh":"S01","name":"***"}`, undefined],
] as const)('reads a code of the kind %s: %s', (scanType, scanValue, who) =>
  expect(readExamCode({ scanType, scanValue })).toEqual(who && expect.objectContaining(who)),
)

it.each([
  ['behind it', '26123000312612300032', '2612300032'],
  ['before it', '26123000322612300031', '2612300032'],
  ['in its middle', '26123261230003200031', '2612300032'],
  ['the same once more', '26123000312612300031', '2612300031'],
  ['a digit too many', '26123000311', undefined],
  ['another digit', '2612300032', undefined],
  ['somebody’s telephone number', '261230003113800138000', undefined],
])('finds the number that was scanned into the last one: %s', (_, value, code) => {
  expect(extractInsertedNumber(value, '2612300031')).toBe(code)
})

it.each([
  ['李秀英2612300032', '2612300031', '2612300032'],
  ['TJ-2026-000124', 'TJ-2026-000123', 'TJ-2026-000124'],
  ['2612300031', '', '2612300031'],
  ['李秀英', '', undefined],
  ['wang 13800138000', '2612300031', undefined],
  ['439921196002612309', '2612300031', undefined],
  ['439921196002612309', '', undefined],
])('knows of what was typed as the name, %s, which part is a scanned number', (value, number, code) => {
  expect(extractAppendedNumber(value, number)).toBe(code)
})

it('keeps one entry an exam number, found under the name that was corrected, and a damaged list beside the new one', () => {
  installTestPlatform()
  const key = 'pushDatasOther'
  platform.storage.set(key, '[{"barcodeNum":')
  saveExam(key, { barcodeNum: 'S01', residentName: '李秀' }, '2026-03-05')
  saveExam(key, { barcodeNum: 'S01', residentName: '李秀英', urPh: '6.0' }, '2026-03-06')
  const [entry, ...others] = readExams(key)
  expect(others).toEqual([])
  expect(entry).toMatchObject({ residentName: '李秀', examDate: '2026-03-05 12:00:00', statusName: '未上传' })
  expect(getExamRecord(key, entry!)).toMatchObject({ residentName: '李秀英', urPh: '6.0' })
  expect(searchExams(key, { residentName: '秀英' })).toEqual([entry])
  expect(platform.storage.get(`${key}Damaged`)).toBe('[{"barcodeNum":')
})

it('finds the exam whose number was typed before those that only contain it', () => {
  installTestPlatform()
  const key = 'pushDatasEcgs'
  for (const barcodeNum of ['12', '1', '31'])
    saveExam(key, { barcodeNum, residentName: '李秀英' }, '2026-03-05')
  const found = (wanted: Parameters<typeof searchExams>[1]) =>
    searchExams(key, wanted).map(({ barcodeNum }) => barcodeNum)
  expect(found({ barcodeNum: '1' })).toEqual(['1'])
  expect(found({ residentName: '李' })).toEqual(['12', '1', '31'])
})

it('writes a line for each measure that the ECG device has found', () => {
  const reading = {
    HeartRate: 72,
    PWidth: 90,
    PR_Interval: 160,
    QRS_Duration: 88,
    QT_Interval: 380,
    P_Axis: 0,
  }
  expect(describeEcgReading(reading)).toBe('HR: 72 bpm\nP: 90ms\nPR: 160 ms\nQRS: 88 ms\nQT/QTC: 380/ ms')
})

it('leaves the verdict that the doctor has chosen until the diagnosis says something else', () => {
  const form = useForm({ definition: createExamFormDefinition(ecgForm), record: {}, settings: () => ({}) })
  const field = ecgForm.cards[0]!.fields.find((one) => one.label === '诊断结果报告')!
  const write = (diagnosis: string) => {
    form.set(field, 'electrocardiogramDec', diagnosis, 'input')
    return form.record.electrocardiogramResult
  }
  loadExam(ecgForm, form, { electrocardiogramDec: '窦性心动过', electrocardiogramResult: '2' })
  expect(write('窦性心动过缓')).toBe('2')
  expect(write('窦性心律，正常')).toBe('1')
  expect(write('窦性心律，ST段压低')).toBe('')

  loadExam(ecgForm, form)
  form.fill({ electrocardiogramResult: '2' })
  expect([write('疑似急性心肌梗死'), write('')]).toEqual(['2', '2'])
})

const strip = { urPrtn: '++', urGls: '-', rbc: '3' }
const trace = { pictPath: 'ecg/1.txt', electrocardiogramDec: '心房颤动，异常', electrocardiogramResult: '2' }
const unread = { electrocardiogramDec: '', electrocardiogramResult: '3' }

it.each<[what: string, exam: ExamForm, known: StoredRecord, found: StoredRecord, all: StoredRecord]>([
  ['a value of the strip', urineForm, strip, { urPrtn: '-' }, { ...strip, urPrtn: '-' }],
  ['a new trace', ecgForm, trace, { pictPath: 'data:' }, { pictPath: 'data:', ...unread }],
  [
    'its first trace',
    ecgForm,
    { ...trace, pictPath: '' },
    { pictPath: 'data:' },
    { ...trace, pictPath: 'data:' },
  ],
  [
    'a diagnosis',
    ecgForm,
    trace,
    { electrocardiogramDec: '窦性心动过缓', electrocardiogramResult: '' },
    { pictPath: 'ecg/1.txt', electrocardiogramResult: '' },
  ],
  ['a name', ecgForm, trace, { residentName: '李秀英' }, { ...trace, residentName: '李秀英' }],
])('mixes no two measurements when an examination gets %s', (_, exam, known, found, all) => {
  expect(mergeFindings(exam, known, { ...exam.blank, ...found })).toMatchObject(all)
})

it('takes what was read from the last trace away with it, and leaves what was written since', () => {
  const form = useForm({ definition: createExamFormDefinition(ecgForm), record: {}, settings: () => ({}) })
  loadExam(ecgForm, form, { ...trace, pictPath: '' })
  setTrace(form, 'data:1')
  expect(form.record).toMatchObject({ ...trace, pictPath: 'data:1' })
  loadExam(ecgForm, form, { ...trace, barcodeNum: 'E7' })
  setTrace(form, 'data:1')
  expect(form.record).toMatchObject({ barcodeNum: 'E7', pictPath: 'data:1', ...unread })
  form.set(ecgForm.cards[0]!.fields[3]!, 'electrocardiogramDec', '窦性心律，正常', 'input')
  setTrace(form, 'data:2')
  expect(form.record).toMatchObject({ pictPath: 'data:2', electrocardiogramResult: '1' })
})
