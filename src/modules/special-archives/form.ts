/** The special archives: what was found when a disease was diagnosed, one for each disease. */
import { today } from '@/common/dates'
import { $toast } from '@/common/toast'
import { getDoctorOptions } from '@/dictionary/dict-data'
import { createOptions } from '@/dictionary/options/option'
import { pressureField } from '@/forms/measured/blood-pressure'
import { createBodyMassIndexHandler } from '@/forms/measured/body-mass'
import { residentIdentityFields } from '@/forms/resident-boxes'
import type { Card, Field, FormDefinition, FormRecord, ResidentField } from '@/forms/types'
import { createEmptyTexts } from '@/records/blank'
import { blankRegionalCopdArchive } from '@/records/copd'
import { blankDiabetesArchive } from '@/records/diabetes'
import { blankHypertensionArchive } from '@/records/hypertension'

export interface SpecialArchiveForm {
  kind: 'hypertensionArchive' | 'diabetesArchive' | 'copdArchive'
  blank: FormRecord
  form: FormDefinition
  /** What a new one knows of the doctor who writes it. */
  opening: (doctor: { name: string; doctorNo: string }) => FormRecord
  /** Notes when it was first saved. */
  notesCreation?: true
}

const yesNo = createOptions('1 有', '2 无')

const PRESSURE = ['systolicPress', 'diastolicPress'] as const

const mass = createBodyMassIndexHandler({ weight: 'bodyMassIndex' })

/** A stored archive stays its resident's. */
const isNew = { not: { state: 'editing' } } as const

const resident = (name: string, number: string, unknown = ''): ResidentField[] =>
  residentIdentityFields.map((box) => ({
    ...box,
    label: box.key === 'residentName' ? name : number,
    ...(box.key === 'certNumId' && { placeholder: `请输入${number}` }),
    marked: true,
    enable: isNew,
    on: {
      input(form, value) {
        box.on?.input?.(form, value)
        form.fill({ infoNum: '' })
      },
    },
    settle(form, found) {
      if (typeof found === 'object') form.fill({ infoNum: found.infoNum })
      else if (unknown && box.key === 'residentName') $toast(unknown)
      return box.settle?.(form, found)
    },
  }))

const writtenBy = (responsible: string, alsoAs?: string): Card => ({
  title: '建档信息',
  fields: [
    { kind: 'date', label: '建档日期', key: 'documentDate' },
    {
      kind: 'select',
      label: '责任医生',
      key: responsible,
      options: getDoctorOptions,
      searchable: true,
      on: { change: (form, value) => alsoAs && form.fill({ [alsoAs]: value }) },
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

const openedToday: SpecialArchiveForm['opening'] = ({ name, doctorNo }) => ({
  createName: name,
  respDoc: doctorNo,
  manaDoctorId: doctorNo,
  createPer: doctorNo,
  documentDate: today(),
})

export const hypertensionArchiveForm: SpecialArchiveForm = {
  kind: 'hypertensionArchive',
  blank: blankHypertensionArchive,
  notesCreation: true,
  opening: ({ name, doctorNo }) => ({ createName: name, respDocId: doctorNo, documentDate: today() }),
  form: {
    cards: [
      { title: '基本信息', fields: resident('姓名', '身份证号', '没有此人记录，请从下拉选择居民') },
      {
        title: '常规检查',
        fields: [
          { kind: 'number', label: '身高(cm)', key: 'height', on: { blur: mass } },
          { kind: 'number', label: '体重(kg)', key: 'weight', on: { blur: mass } },
          { kind: 'number', label: 'BMI', key: 'bodyMassIndex' },
          pressureField(PRESSURE),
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
      writtenBy('respDocId', 'respDoc'),
    ],
  },
}

export const diabetesArchiveForm: SpecialArchiveForm = {
  kind: 'diabetesArchive',
  blank: { ...blankDiabetesArchive, ...createEmptyTexts('diabatesDrug', 'systolicPress', 'diastolicPress') },
  opening: openedToday,
  form: {
    cards: [
      { title: '基本信息', fields: resident('姓名', '身份证号码') },
      {
        title: '常规检查',
        fields: [
          { kind: 'number', label: '身高(cm)', key: 'height', on: { blur: mass } },
          { kind: 'number', label: '体重(kg)', key: 'weight', on: { blur: mass } },
          { kind: 'number', label: 'BMI', key: 'bodyMassIndex' },
          { kind: 'number', label: '建卡空腹血糖', key: 'fasBdGluMg', unit: 'mmol/L' },
          { kind: 'number', label: '建卡餐后血糖', key: 'posBdGluMg', unit: 'mmol/L' },
          { kind: 'number', label: '糖化血红蛋白(%)', key: 'glyHemo' },
          pressureField(PRESSURE),
        ],
      },
      {
        title: '病例信息',
        fields: [
          { kind: 'choice', label: '糖尿病家族史', key: 'familyHistroy', options: () => yesNo },
          { kind: 'choice', label: '口服降糖药', key: 'diabatesDrug', options: () => yesNo },
          { kind: 'choices', label: '危险因素', key: 'riskFactors', options: 'sfHazardList', wide: true },
          { kind: 'choice', label: '病例种类', key: 'diabatesType', options: 'sfTypeCaseList', wide: true },
          { kind: 'date', label: '确诊年月', key: 'dateOfFirstVisit' },
          { kind: 'text', label: '确诊单位', key: 'deptOfFirstVisit' },
          { kind: 'text', label: '确诊时症状', key: 'diabatesSymptomsOther' },
        ],
      },
      writtenBy('manaDoctorId'),
    ],
  },
}

const OTHER = '9'
const lungDiseases = createOptions(
  '0 无',
  '1 肺栓塞',
  '2 慢阻肺',
  '3 肺气肿',
  '4 慢性支气管炎',
  '5 哮喘',
  '6 支气管扩张',
  '7 肺癌',
  '8 肺结核',
  `${OTHER} 其他`,
)
const cancellations = createOptions('1 死亡', '2 迁出', '3 失访', '4 拒绝', '5 其他')

const familyHistory = (who: string, name: 'father' | 'mother' | 'siblings' | 'children'): Field[] => [
  {
    kind: 'choices',
    label: `家族史(${who})`,
    key: `${name}_history`,
    options: () => lungDiseases,
    wide: true,
  },
  {
    kind: 'text',
    label: `其他家族史(${who})`,
    key: `${name}_other_family_history`,
    placeholder: '请输入其他家族史',
    show: { key: `${name}_history`, has: OTHER },
    wide: true,
  },
]

export const copdArchiveForm: SpecialArchiveForm = {
  kind: 'copdArchive',
  blank: blankRegionalCopdArchive,
  opening: openedToday,
  form: {
    cards: [
      { title: '基本信息', fields: resident('姓名', '身份证号码') },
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
          ...familyHistory('父亲', 'father'),
          ...familyHistory('母亲', 'mother'),
          ...familyHistory('兄弟姐妹', 'siblings'),
          ...familyHistory('子女', 'children'),
        ],
      },
      {
        title: '注销信息',
        fields: [
          { kind: 'date', label: '注销日期', key: 'cancellationDate' },
          { kind: 'select', label: '注销原因', key: 'cancellationReason', options: () => cancellations },
        ],
      },
    ],
  },
}
