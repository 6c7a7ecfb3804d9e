/*
 * Checks that an archive survives the way into form fields and back. Most cases pass a stored
 * archive through `archiveToFields`, sometimes change fields as a doctor would, and then inspect
 * what `formToArchive` returns. The main concern is that rows the form can't show are kept, while
 * a deselected disease really goes. One case only reads, and checks how a row decides the tick.
 */
import { expect, it } from 'vitest'
import {
  archiveToFields,
  formToArchive,
  getDiseaseKeys,
  getFamilyHistoryKey,
  getMedicalEventKeys,
} from './record'

/**
 * The name '其他' matters: only that disease gets a text field for its name.
 */
const diseases = [
  { code: '0202', name: '高血压' },
  { code: '0299', name: '其他' },
]
/**
 * Holds what the form can't show: two rows for 0202, a code that the dictionary lacks (0277), a
 * third operation, and a relative (12) without a field.
 */
const storedArchive = {
  residentName: '李秀英',
  fromServer: { kept: true },
  basicInfoHistoryList: [
    { id: 'H0', historyName: '0202', historyHave: '有', descr: '妊娠期高血压' },
    {
      id: 'H1',
      historyName: '0202',
      historyHave: '有',
      descr: '高血压2级',
      definiteDate: '2019-05-01',
      year: 3,
    },
    { id: 'H2', historyName: '0277', historyHave: '有', value: ['有'] },
    ...['阑尾切除', '骨折手术', '白内障手术'].map((descr, i) => ({
      id: `S${i}`,
      historyName: '0302',
      descr,
    })),
  ],
  basicFamilyDiseaseList: [
    { id: 'F1', familyMember: '07', diseaseCode: '0702' },
    { id: 'F2', familyMember: '12', diseaseCode: '1202' },
  ],
}
/**
 * Skips rows without an `id`, which the form adds for empty lines and unticked diseases.
 */
const getIds = (list: unknown) => (list as { id?: string }[]).flatMap(({ id }) => id ?? [])

it.each([
  ['with the dictionary of diseases', diseases],
  ['before the dictionary of diseases is downloaded', []],
])('keeps all rows of the medical history when an archive is saved %s', (_, dictionaryDiseases) => {
  const savedArchive = formToArchive(archiveToFields(storedArchive, dictionaryDiseases), dictionaryDiseases)
  expect(getIds(savedArchive.basicInfoHistoryList).sort()).toEqual(['H0', 'H1', 'H2', 'S0', 'S1', 'S2'])
  // Saved rows may gain fields such as `historyType`, but must keep each stored one, like `year`
  // in H1.
  const rows = storedArchive.basicInfoHistoryList.map((row) => expect.objectContaining(row))
  expect(savedArchive.basicInfoHistoryList).toEqual(expect.arrayContaining(rows))
  expect(getIds(savedArchive.basicFamilyDiseaseList)).toEqual(['F1', 'F2'])
  expect(savedArchive).toMatchObject({ fromServer: { kept: true } })
  expect(Object.keys(savedArchive).filter((key) => key.includes('.'))).toEqual([])
  // Saving the archive again changes nothing.
  expect(formToArchive(archiveToFields(savedArchive, dictionaryDiseases), dictionaryDiseases)).toEqual(
    savedArchive,
  )
})

// The first three rows have no `historyHave`, so `id` or `value` decides. The last shows that '无'
// outranks a filled `value`.
it.each([
  [{ value: [] }, false],
  [{ value: ['有'] }, true],
  [{ id: 'H1' }, true],
  [{ historyHave: '' }, true],
  [{ historyHave: '无', value: ['有'] }, false],
])('reads from the row %j whether the resident has the disease', (row, isTicked) => {
  const fields = archiveToFields({ basicInfoHistoryList: [{ historyName: '0202', ...row }] }, diseases)
  expect(fields[getDiseaseKeys('0202').tick]).toBe(isTicked)
})

it('saves a deselected disease as absent, and adds entered diseases, injuries and family history', () => {
  const fields = archiveToFields(storedArchive, diseases)
  const hypertensionKeys = getDiseaseKeys('0202')
  const otherDiseaseKeys = getDiseaseKeys('0299')
  expect(fields).toMatchObject({ [hypertensionKeys.tick]: true, [hypertensionKeys.date]: '2019-05-01' })
  const savedArchive = formToArchive(
    {
      ...fields,
      [hypertensionKeys.tick]: false,
      ...{
        [otherDiseaseKeys.tick]: true,
        [otherDiseaseKeys.name]: '痛风',
        [otherDiseaseKeys.date]: '2020-01-01',
      },
      [getMedicalEventKeys('0602', 0).name]: '骨折',
      [getFamilyHistoryKey('08')]: '0803,0804',
    },
    diseases,
  )
  // Arrays must match in length too, so these ten rows also prove that H0 and H1 are gone. Each
  // event code has at least two rows, even when its lines are empty.
  expect(savedArchive.basicInfoHistoryList).toMatchObject([
    { historyName: '0202', historyHave: '无', value: [], definiteDate: '' },
    { historyName: '0299', historyHave: '有', value: ['有'], descr: '痛风', definiteDate: '2020-01-01' },
    ...[{ descr: '阑尾切除' }, { descr: '骨折手术' }, { descr: '白内障手术' }],
    ...[
      { historyName: '0602', descr: '骨折' },
      { historyName: '0602', descr: '' },
    ],
    ...[{ historyName: '0402' }, { historyName: '0402' }],
    { id: 'H2' },
  ])
  // Needed separately, because the match above would ignore an extra `id` on the first row.
  expect(getIds(savedArchive.basicInfoHistoryList)).not.toContain('H1')
  expect(savedArchive.basicFamilyDiseaseList).toContainEqual(
    expect.objectContaining({ familyMember: '08', diseaseCode: '0803,0804' }),
  )
})
