/** The forms of the special archives, which record the findings at the diagnosis of a disease. */
import { today } from '@/common/dates'
import { $toast } from '@/common/toast'
import { getDoctorOptions } from '@/dictionary/dictionary-options'
import { createOptions } from '@/dictionary/options/option'
import { createBloodPressureField } from '@/forms/measurements/blood-pressure'
import { createBodyMassIndexHandler } from '@/forms/measurements/body-mass'
import { residentIdentityFields } from '@/forms/resident-identity-fields'
import type { Card, Field, FormDefinition, FormRecord, ResidentField } from '@/forms/types'
import { blankRegionalCopdArchive } from '@/records/copd'
import { blankDiabetesArchive } from '@/records/diabetes'
import { blankHypertensionArchive } from '@/records/hypertension'

/**
 * Ties a kind of archive to its form and initial values. Opening and saving both take this object
 * and look up the storage key of the list through `kind`.
 */
export interface SpecialArchiveForm {
  kind: 'hypertensionArchive' | 'diabetesArchive' | 'copdArchive'
  /**
   * Lies beneath the opening values of a new archive and beneath a stored archive when it is
   * opened, so a key that an entry lacks still gets its blank value.
   */
  blank: FormRecord
  form: FormDefinition
  /** Returns the initial values of a new archive that depend on the current doctor and day. */
  opening: (doctor: { name: string; doctorNo: string }) => FormRecord
  /** Stores the time of the first save in the archive. */
  notesCreation?: true
}

/**
 * The code before the space is what a record holds, and the text after it is what the doctor sees.
 */
const yesNoList = createOptions('1 有', '2 无')

/**
 * The rules in `checks.ts` name the same two keys. Renaming them here alone would leave the
 * pressure unchecked.
 */
const BLOOD_PRESSURE_KEYS = ['systolicPress', 'diastolicPress'] as const

/**
 * Attached to the blur of both height and weight, so it runs whichever of the two is entered last.
 */
const setBodyMassIndex = createBodyMassIndexHandler({ weight: 'bodyMassIndex' })

/** A stored archive can't be reassigned to another resident. */
const newArchiveCondition = { not: { state: 'editing' } } as const

/**
 * Copies the shared identity fields rather than changing them, because each form sets its own
 * labels. With the label `身份证号码`, the number field gets the placeholder `请输入身份证号码`. An empty
 * `notFoundMessage` means that no message is shown.
 */
const createResidentFields = (
  nameLabel: string,
  idNumberLabel: string,
  notFoundMessage = '',
): ResidentField[] =>
  residentIdentityFields.map((field) => ({
    ...field,
    label: field.key === 'residentName' ? nameLabel : idNumberLabel,
    ...(field.key === 'certNumId' && { placeholder: `请输入${idNumberLabel}` }),
    marked: true,
    enable: newArchiveCondition,
    on: {
      // This `on` replaces the one that was spread from the shared field, so the shared handler
      // has to be called here. `infoNum` belongs to the resident selected before. Without clearing
      // it, a newly typed name or number would be stored with that resident's `infoNum`.
      input(form, value) {
        field.on?.input?.(form, value)
        form.fill({ infoNum: '' })
      },
    },
    // Receives the selected resident as an object, or the typed text if none was selected. Only an
    // object can supply `infoNum`. The message is tied to the name field, so leaving the number
    // field doesn't show it as well.
    settle(form, residentOrText) {
      if (typeof residentOrText === 'object') form.fill({ infoNum: residentOrText.infoNum })
      else if (notFoundMessage && field.key === 'residentName') $toast(notFoundMessage)
      return field.settle?.(form, residentOrText)
    },
  }))

/** The responsible doctor is also stored under `secondDoctorKey`. */
const createCreationInfoCard = (doctorKey: string, secondDoctorKey?: string): Card => ({
  title: '建档信息',
  fields: [
    { kind: 'date', label: '建档日期', key: 'documentDate' },
    {
      kind: 'select',
      label: '责任医生',
      key: doctorKey,
      options: getDoctorOptions,
      searchable: true,
      on: { change: (form, value) => secondDoctorKey && form.fill({ [secondDoctorKey]: value }) },
    },
    {
      kind: 'select',
      label: '建档人员',
      key: 'createPer',
      nameKey: 'createName',
      options: getDoctorOptions,
      searchable: true,
    },
  ],
})

/**
 * Used by the diabetes and COPD forms. It enters the current doctor as both responsible doctor and
 * creator. It is a function so that the date is taken when an archive is opened, not when the
 * module is loaded.
 */
const getCommonInitialValues: SpecialArchiveForm['opening'] = ({ name, doctorNo }) => ({
  createName: name,
  respDoc: doctorNo,
  manaDoctorId: doctorNo,
  createPer: doctorNo,
  documentDate: today(),
})

/**
 * The only form that notes the creation time and shows a message for a name without a selected
 * resident. Selecting a responsible doctor writes the number to `respDocId` and `respDoc`.
 */
export const hypertensionArchiveForm: SpecialArchiveForm = {
  kind: 'hypertensionArchive',
  blank: blankHypertensionArchive,
  notesCreation: true,
  // Fills `respDocId` but not `respDoc`. The upload prefers `respDoc` and falls back to
  // `respDocId`, so doctor D1 is sent as `manaDoctorId` D1 until someone else is selected.
  opening: ({ name, doctorNo }) => ({ createName: name, respDocId: doctorNo, documentDate: today() }),
  form: {
    cards: [
      {
        title: '基本信息',
        fields: createResidentFields('姓名', '身份证号', '没有此人记录，请从下拉选择居民'),
      },
      {
        title: '常规检查',
        fields: [
          { kind: 'number', label: '身高(cm)', key: 'height', on: { blur: setBodyMassIndex } },
          { kind: 'number', label: '体重(kg)', key: 'weight', on: { blur: setBodyMassIndex } },
          { kind: 'number', label: 'BMI', key: 'bodyMassIndex' },
          createBloodPressureField(BLOOD_PRESSURE_KEYS),
        ],
      },
      {
        title: '健康相关',
        fields: [
          { kind: 'choice', label: '检出途径', key: 'checkoutSrc', options: 'sfCheckWaymList', wide: true },
          { kind: 'date', label: '临床确诊时间', key: 'clinicalDate' },
          { kind: 'text', label: '确诊单位', key: 'deptOfFirstVisit' },
          { kind: 'choice', label: '生活自理能力', key: 'viability', options: 'sfCareList', wide: true },
          {
            kind: 'choice',
            label: '经常就诊地点',
            key: 'clinicAddress',
            options: 'sfSeedoctorList',
            wide: true,
          },
        ],
      },
      createCreationInfoCard('respDocId', 'respDoc'),
    ],
  },
}

/**
 * Keys such as `familyHistroy` and `diabatesDrug` must keep their spelling. Stored archives are
 * opened by copying their entries key by key, so a renamed field would no longer show the values
 * saved before.
 */
export const diabetesArchiveForm: SpecialArchiveForm = {
  kind: 'diabetesArchive',
  blank: blankDiabetesArchive,
  opening: getCommonInitialValues,
  form: {
    cards: [
      { title: '基本信息', fields: createResidentFields('姓名', '身份证号码') },
      {
        title: '常规检查',
        fields: [
          { kind: 'number', label: '身高(cm)', key: 'height', on: { blur: setBodyMassIndex } },
          { kind: 'number', label: '体重(kg)', key: 'weight', on: { blur: setBodyMassIndex } },
          { kind: 'number', label: 'BMI', key: 'bodyMassIndex' },
          { kind: 'number', label: '建卡空腹血糖', key: 'fasBdGluMg', unit: 'mmol/L' },
          { kind: 'number', label: '建卡餐后血糖', key: 'posBdGluMg', unit: 'mmol/L' },
          { kind: 'number', label: '糖化血红蛋白(%)', key: 'glyHemo' },
          createBloodPressureField(BLOOD_PRESSURE_KEYS),
        ],
      },
      {
        title: '病例信息',
        fields: [
          { kind: 'choice', label: '糖尿病家族史', key: 'familyHistroy', options: () => yesNoList },
          { kind: 'choice', label: '口服降糖药', key: 'diabatesDrug', options: () => yesNoList },
          { kind: 'choices', label: '危险因素', key: 'riskFactors', options: 'sfHazardList', wide: true },
          { kind: 'choice', label: '病例种类', key: 'diabatesType', options: 'sfTypeCaseList', wide: true },
          { kind: 'date', label: '确诊年月', key: 'dateOfFirstVisit' },
          { kind: 'text', label: '确诊单位', key: 'deptOfFirstVisit' },
          { kind: 'text', label: '确诊时症状', key: 'diabatesSymptomsOther' },
        ],
      },
      createCreationInfoCard('manaDoctorId'),
    ],
  },
}

/**
 * Used both for the option and for the condition that shows the free text, so the two can't drift
 * apart.
 */
const OTHER_DISEASE_CODE = '9'
const lungDiseaseList = createOptions(
  '0 无',
  '1 肺栓塞',
  '2 慢阻肺',
  '3 肺气肿',
  '4 慢性支气管炎',
  '5 哮喘',
  '6 支气管扩张',
  '7 肺癌',
  '8 肺结核',
  `${OTHER_DISEASE_CODE} 其他`,
)
const cancellationReasonList = createOptions('1 死亡', '2 迁出', '3 失访', '4 拒绝', '5 其他')

/**
 * Builds the keys from `relative`: `father` gives `father_history` and
 * `father_other_family_history`. The regional upload lists the same eight keys in `upload.ts` and
 * sends an empty text for one it doesn't find, so a key renamed only here would reach the server
 * empty. The free text is shown only while the choices include code 9.
 */
const createFamilyHistoryFields = (
  relativeLabel: string,
  relative: 'father' | 'mother' | 'siblings' | 'children',
): Field[] => [
  {
    kind: 'choices',
    label: `家族史(${relativeLabel})`,
    key: `${relative}_history`,
    options: () => lungDiseaseList,
    wide: true,
  },
  {
    kind: 'text',
    label: `其他家族史(${relativeLabel})`,
    key: `${relative}_other_family_history`,
    placeholder: '请输入其他家族史',
    show: { key: `${relative}_history`, has: OTHER_DISEASE_CODE },
    wide: true,
  },
]

/**
 * Has no field for the responsible doctor, so `respDoc` and `manaDoctorId` of a new archive keep
 * the values from `opening`, from which the upload takes the doctor. The creator can be changed
 * without affecting them. The form has no measurements either, hence no handler for the body mass
 * index.
 */
export const copdArchiveForm: SpecialArchiveForm = {
  kind: 'copdArchive',
  blank: blankRegionalCopdArchive,
  opening: getCommonInitialValues,
  form: {
    cards: [
      { title: '基本信息', fields: createResidentFields('姓名', '身份证号码') },
      {
        title: '诊断信息',
        fields: [
          { kind: 'date', label: '确诊年月', key: 'dateOfFirstVisit' },
          { kind: 'text', label: '确诊单位', key: 'qzjg' },
        ],
      },
      {
        title: '建档信息',
        fields: [
          { kind: 'date', label: '建档日期', key: 'documentDate' },
          {
            kind: 'select',
            label: '建档人',
            key: 'createPer',
            nameKey: 'createName',
            options: getDoctorOptions,
            searchable: true,
          },
          { kind: 'text', label: '建档机构', key: 'createUnit', placeholder: '请输入机构名称' },
        ],
      },
      {
        title: '家族史',
        fields: [
          ...createFamilyHistoryFields('父亲', 'father'),
          ...createFamilyHistoryFields('母亲', 'mother'),
          ...createFamilyHistoryFields('兄弟姐妹', 'siblings'),
          ...createFamilyHistoryFields('子女', 'children'),
        ],
      },
      {
        title: '注销信息',
        fields: [
          { kind: 'date', label: '注销日期', key: 'cancellationDate' },
          {
            kind: 'select',
            label: '注销原因',
            key: 'cancellationReason',
            options: () => cancellationReasonList,
          },
        ],
      },
    ],
  },
}
