/*
 * Checks the rules that urine and ECG exams share, from reading a scanned code to merging stored
 * findings. Cases that differ only in data run as tables, and an expected undefined stands for a
 * value that must be rejected or left as typed. The storage tests install a fresh test platform
 * before they save, and then read the exams back through the same list key. The form tests build a
 * real form from the ECG definition and load an exam before they enter anything, because the
 * outcome depends on which values were stored and which were entered afterwards.
 */
import { expect, it } from 'vitest'
import { getExamRecord, readExams, saveExam, searchExams } from '@/database/exams'
import { useForm } from '@/forms/use-form'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import type { StoredRecord } from '@/records/stored-record'
import { classifyDiagnosis, describeEcgReading, ecgForm, replaceTrace } from './ecg/form'
import { extractAppendedNumber, extractInsertedNumber, parseExamCode } from './exam-code'
import { createExamFormDefinition, type ExamForm, loadExam, mergeFindings } from './exam-form'
import { urineForm } from './urine/form'

// Code 1 is a normal ECG, 2 an abnormal one, and 3 belongs to an empty diagnosis. An empty code
// leaves the result undecided: "电轴正常，ST段明显压低" contains "正常", but the finding after it keeps the
// code from becoming 1.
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
])('derives the ECG result from the diagnosis "%s"', (diagnosis, code) =>
  expect(classifyDiagnosis(diagnosis)).toBe(code),
)

/**
 * btoa accepts only characters up to code 255, so the name is turned into UTF-8 bytes first.
 * decodeName reverses both steps.
 */
const ENCODED_NAME = btoa(String.fromCharCode(...new TextEncoder().encode('李秀英')))

// The third code has numbers beyond 2^53, which JSON.parse would round, so all 18 digits must
// survive. The last one is valid JSON, but "***" isn't Base64, and atob throws.
it.each([
  [
    'QRCODE',
    `{'tjbh':'S01','name':'${ENCODED_NAME}','sfzh':'110105','age':72,'sex':'2'}`,
    { residentName: '李秀英', age: '72' },
  ],
  ['CODE128', ' S01 ', { barcodeNum: 'S01' }],
  ['QRCODE', '{"tjbh":20260305000000017,"sfzh":110105194912310021}', { certNumId: '110105194912310021' }],
  ['QRCODE', 'https://example.com', undefined],
  ['QRCODE', `{"tjbh":"S01","name":"***"}`, undefined],
] as const)('reads the %s code %s', (scanType, scanValue, identity) =>
  expect(parseExamCode({ scanType, scanValue })).toEqual(identity && expect.objectContaining(identity)),
)

// In the second case, several positions fit the last number: position 0 yields 2612300032 and
// position 9 yields 2261230003. Both begin with 2 and have ten digits, but the first shares nine
// leading digits with the last number and the second only one, so the first wins. The telephone
// number has an acceptable length of eleven digits, and is rejected because it begins with 1.
it.each([
  ['a number scanned after the last one', '26123000312612300032', '2612300032'],
  ['a number scanned before the last one', '26123000322612300031', '2612300032'],
  ['a number scanned into the middle of the last one', '26123261230003200031', '2612300032'],
  ['the same number scanned again', '26123000312612300031', '2612300031'],
  ['one more typed digit', '26123000311', undefined],
  ['a corrected digit', '2612300032', undefined],
  ['a telephone number typed after the exam number', '261230003113800138000', undefined],
])('distinguishes scanned exam numbers from typed changes: %s', (_, value, scannedNumber) => {
  expect(extractInsertedNumber(value, '2612300031')).toBe(scannedNumber)
})

// For the 18 digits, the last ten begin with 6 and the last eleven with 9, so neither fits a
// number that begins with 2. Without a last number they do match the pattern, and only the ID card
// length rules them out.
it.each([
  ['李秀英2612300032', '2612300031', '2612300032'],
  ['TJ-2026-000124', 'TJ-2026-000123', 'TJ-2026-000124'],
  ['2612300031', '', '2612300031'],
  ['李秀英', '', undefined],
  ['wang 13800138000', '2612300031', undefined],
  ['439921196002612309', '2612300031', undefined],
  ['439921196002612309', '', undefined],
])('separates a scanned exam number from the name “%s”', (value, lastNumber, scannedNumber) => {
  expect(extractAppendedNumber(value, lastNumber)).toBe(scannedNumber)
})

// The damaged text must be in storage before the first save, which has to replace it with a
// readable list and keep the copy.
it('stores one entry for each exam number, finds it by the corrected name, and keeps a copy of a damaged list', () => {
  installTestPlatform()
  const key = 'pushDatasOther'
  platform.storage.set(key, '[{"barcodeNum":')
  saveExam(key, { barcodeNum: 'S01', residentName: '李秀' }, '2026-03-05')
  saveExam(key, { barcodeNum: 'S01', residentName: '李秀英', urPh: '6.0' }, '2026-03-06')
  const [savedExam, ...otherExams] = readExams(key)
  expect(otherExams).toEqual([])
  // The list entry keeps the name and day of the first save, although the second one passed
  // others.
  expect(savedExam).toMatchObject({
    residentName: '李秀',
    examDate: '2026-03-05 12:00:00',
    statusName: '未上传',
  })
  expect(getExamRecord(key, savedExam!)).toMatchObject({ residentName: '李秀英', urPh: '6.0' })
  // "李秀" in the list entry doesn't contain "秀英", so the search must look at the name in the stored
  // record.
  expect(searchExams(key, { residentName: '秀英' })).toEqual([savedExam])
  expect(platform.storage.get(`${key}Damaged`)).toBe('[{"barcodeNum":')
})

// All three numbers contain a 1, so a plain substring search would return each of them.
it('finds only the exam with exactly the typed number, if there is one', () => {
  installTestPlatform()
  const key = 'pushDatasEcgs'
  for (const barcodeNum of ['12', '1', '31'])
    saveExam(key, { barcodeNum, residentName: '李秀英' }, '2026-03-05')
  const findNumbers = (searchValues: Parameters<typeof searchExams>[1]) =>
    searchExams(key, searchValues).map(({ barcodeNum }) => barcodeNum)
  expect(findNumbers({ barcodeNum: '1' })).toEqual(['1'])
  expect(findNumbers({ residentName: '李' })).toEqual(['12', '1', '31'])
})

it('describes each value of an ECG reading in its own line', () => {
  // The axis of 0 gets no line, and the missing corrected QT leaves a gap after the slash.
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

it('keeps the ECG result that the doctor selected until the diagnosis leads to another one', () => {
  const form = useForm({ definition: createExamFormDefinition(ecgForm), record: {}, settings: () => ({}) })
  const field = ecgForm.cards[0]!.fields.find((one) => one.label === '诊断结果报告')!
  const enterDiagnosis = (diagnosis: string) => {
    form.set(field, 'electrocardiogramDec', diagnosis, 'input')
    return form.record.electrocardiogramResult
  }
  loadExam(ecgForm, form, { electrocardiogramDec: '窦性心动过', electrocardiogramResult: '2' })
  // This diagnosis has no code of its own in the table above, so the stored 2 stays.
  expect(enterDiagnosis('窦性心动过缓')).toBe('2')
  expect(enterDiagnosis('窦性心律，正常')).toBe('1')
  // Here the 1 came from the former diagnosis, so an undecided diagnosis empties it.
  expect(enterDiagnosis('窦性心律，ST段压低')).toBe('')

  loadExam(ecgForm, form)
  form.fill({ electrocardiogramResult: '2' })
  // An empty diagnosis alone would give 3, but the selected 2 stays.
  expect([enterDiagnosis('疑似急性心肌梗死'), enterDiagnosis('')]).toEqual(['2', '2'])
})

const stripValues = { urPrtn: '++', urGls: '-', rbc: '3' }
const traceFindings = {
  pictPath: 'ecg/1.txt',
  electrocardiogramDec: '心房颤动，异常',
  electrocardiogramResult: '2',
}
/**
 * The blank result is 3 and not an empty text, so an entered empty result differs from the blank
 * and counts as a change.
 */
const blankFindings = { electrocardiogramDec: '', electrocardiogramResult: '3' }

// The changes are laid over the blank values, as in a form where nothing else was filled in. In
// "another diagnosis", the empty result therefore overwrites the stored 2. In "its first trace",
// the stored path is empty, so no finding can stem from an earlier trace and all are kept.
it.each<
  [change: string, exam: ExamForm, storedRecord: StoredRecord, changes: StoredRecord, expected: StoredRecord]
>([
  ['another strip value', urineForm, stripValues, { urPrtn: '-' }, { ...stripValues, urPrtn: '-' }],
  ['another trace', ecgForm, traceFindings, { pictPath: 'data:' }, { pictPath: 'data:', ...blankFindings }],
  [
    'its first trace',
    ecgForm,
    { ...traceFindings, pictPath: '' },
    { pictPath: 'data:' },
    { ...traceFindings, pictPath: 'data:' },
  ],
  [
    'another diagnosis',
    ecgForm,
    traceFindings,
    { electrocardiogramDec: '窦性心动过缓', electrocardiogramResult: '' },
    { pictPath: 'ecg/1.txt', electrocardiogramResult: '' },
  ],
  [
    'another name',
    ecgForm,
    traceFindings,
    { residentName: '李秀英' },
    { ...traceFindings, residentName: '李秀英' },
  ],
])(
  'clears only findings of a replaced measurement when a stored exam gets %s',
  (_, exam, storedRecord, changes, expected) => {
    expect(mergeFindings(exam, storedRecord, { ...exam.blank, ...changes })).toMatchObject(expected)
  },
)

it('clears the findings of a replaced ECG trace, but keeps those that the doctor enters afterwards', () => {
  const form = useForm({ definition: createExamFormDefinition(ecgForm), record: {}, settings: () => ({}) })
  loadExam(ecgForm, form, { ...traceFindings, pictPath: '' })
  replaceTrace(form, 'data:1')
  expect(form.record).toMatchObject({ ...traceFindings, pictPath: 'data:1' })
  loadExam(ecgForm, form, { ...traceFindings, barcodeNum: 'E7' })
  replaceTrace(form, 'data:1')
  expect(form.record).toMatchObject({ barcodeNum: 'E7', pictPath: 'data:1', ...blankFindings })
  // The field is picked by its position in the card, so reordering the card's fields would pass
  // another one.
  form.set(ecgForm.cards[0]!.fields[3]!, 'electrocardiogramDec', '窦性心律，正常', 'input')
  // The diagnosis was entered after loading, so this second replacement must not clear it or its
  // result.
  replaceTrace(form, 'data:2')
  expect(form.record).toMatchObject({ pictPath: 'data:2', electrocardiogramResult: '1' })
})
