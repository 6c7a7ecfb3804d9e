/** The follow-up of a resident with high blood pressure, in the order of the paper form. */
import { getAnalysisIdCard } from '@/common/id-card'
import type { Condition, Form, FormTable, Rule } from '@/forms/types'
import type { followUpData1 } from '@/records/hypertension'
import { appendNextDate, NOT_SATISFACTORY, renewNextDate } from '@/visits/dates'
import { doctorField } from '@/visits/doctor-field'
import { residentFields } from '@/visits/resident-fields'
import { INTERMITTENT, isAtLeast, REGULAR } from '@/visits/rules/every-visit'

export type VisitKey = keyof typeof followUpData1 | 'checkDate' | 'treatmentOther' | 'photo' | 'dietaryList'

const ELDERLY = 64

const SATISFACTORY = '1'

/** The highest pressures that still count as controlled, for the elderly and for others. */
interface Limits {
  value?: unknown
  systolicPress?: unknown
  diastolicPress?: unknown
  systolicPress1?: unknown
  diastolicPress1?: unknown
}

/** Only when the server sends limits; otherwise the doctor chooses. */
export function getFollowupClass(form: Form): void {
  const limits = form.settings().followupClass as Limits | undefined
  if (!limits?.value) return
  const { certNumId, systolicPress, diastolicPress } = form.record
  const isElderly = Number(getAnalysisIdCard(String(certNumId), 'age')) > ELDERLY
  const isHigh = isElderly
    ? isAtLeast(systolicPress, limits.systolicPress1) || isAtLeast(diastolicPress, limits.diastolicPress1)
    : isAtLeast(systolicPress, limits.systolicPress) || isAtLeast(diastolicPress, limits.diastolicPress)
  form.fill({ followupClass: isHigh ? NOT_SATISFACTORY : SATISFACTORY })
}

const bodyMassIndex = (weight: unknown, height: unknown): string => {
  const metres = Number.parseFloat(String(height)) / 100
  const index = Number.parseFloat(String(weight)) / metres ** 2
  return Number.isFinite(index) ? index.toFixed(2) : ''
}

const mixTizhi: Rule = (form) => {
  const { weight, targetWeight, height } = form.record
  const actual = bodyMassIndex(weight, height)
  const target = bodyMassIndex(targetWeight, height)
  if (actual) form.fill({ bodyMassIndex: actual })
  if (target) form.fill({ targetBmi: target })
}

const OTHER = '99'

/** Regular use needs no reason, and a listed reason no text of its own. */
const selectYcx: Rule = (form, value) => {
  if (value === REGULAR) form.fill({ medicineNot: '', medicineOtherNot: '' })
}
const onMedicineNotChange: Rule = (form, value) => {
  if (value !== OTHER) form.fill({ medicineOtherNot: '' })
}

const isFree: Condition<VisitKey> = { not: { setting: 'banFollowupClassAndNextFlupDate' } }
const takesRegularly: Condition<'medicCompli'> = { key: 'medicCompli', is: REGULAR }

export const hypertensionForm: FormTable<VisitKey> = {
  hiddenFields: 'heightVisit',
  cards: [
    {
      title: '基本信息',
      fields: [
        ...residentFields,
        { kind: 'date', label: '随访日期', key: 'followupDate', marked: true, on: { change: renewNextDate } },
        {
          kind: 'choice',
          label: '随访方式',
          key: 'followupMeth',
          options: 'sfTypeList',
          clearable: true,
          marked: true,
        },
        {
          kind: 'choice',
          label: '转归',
          key: 'visitEffect',
          options: 'sfValueList',
          clearable: true,
          marked: true,
        },
        {
          kind: 'choice',
          label: '转归原因',
          key: 'noVisitReason',
          options: 'sfCauseList',
          clearable: true,
          hideable: true,
        },
        {
          kind: 'text',
          label: '其他转归原因',
          key: 'noVisitReasonOtherNot',
          show: { key: 'noVisitReason', has: OTHER },
        },
        {
          kind: 'choices',
          label: '症状',
          key: 'hyptensSymptoms',
          options: 'sfZzList',
          exclusive: { code: '9', how: 'lock' },
          marked: true,
          wide: true,
        },
        { kind: 'text', label: '其他症状', key: 'other', show: { key: 'hyptensSymptoms', has: '10' } },
      ],
    },
    {
      title: '体征',
      fields: [
        {
          kind: 'pair',
          label: '血压(mmHg)',
          keys: ['systolicPress', 'diastolicPress'],
          placeholders: ['收缩压', '舒张压'],
          digitsFirst: 3,
          measured: true,
          marked: true,
          on: { input: getFollowupClass },
        },
        {
          kind: 'number',
          label: '心率(次/分钟)',
          key: 'rate',
          placeholder: '当前心率',
          measured: true,
          marked: true,
        },
        {
          kind: 'pair',
          label: '体重(KG)',
          keys: ['weight', 'targetWeight'],
          placeholders: ['实际体重', '目标体重'],
          marked: true,
          on: { blur: mixTizhi },
        },
        { kind: 'number', label: '身高(CM)', key: 'height', marked: true, on: { blur: mixTizhi } },
        {
          kind: 'pair',
          label: '体质指数(BMI(kg/㎡))',
          keys: ['bodyMassIndex', 'targetBmi'],
          placeholders: ['实际指数', '目标指数'],
          marked: true,
        },
        { kind: 'text', label: '其他检查', key: 'otherSigns' },
        { kind: 'date', label: '检查日期', key: 'checkDate', hideable: true },
      ],
    },
    {
      title: '生活方式指导',
      fields: [
        {
          kind: 'pair',
          label: '日吸烟量(支)',
          keys: ['dailySmokingNum', 'targetSmokeCount'],
          placeholders: ['实际日吸烟量', '目标日吸烟量'],
          marked: true,
        },
        {
          kind: 'pair',
          label: '日饮酒量(两)',
          keys: ['dailySmk', 'targetDrinkCount'],
          placeholders: ['实际日饮酒量', '目标日饮酒量'],
          decimals: 1,
          maximum: 999.9,
          marked: true,
        },
        {
          kind: 'pair',
          label: '运动',
          keys: ['motionFrequency', 'exerDura'],
          placeholders: ['当前次数', '当前时长'],
          units: ['次/周', '分钟/次'],
          marked: true,
        },
        {
          kind: 'pair',
          label: '运动目标',
          keys: ['targetTrainTimesWeek', 'targetTrainMinute'],
          placeholders: ['目标次数', '目标时长'],
          units: ['次/周', '分钟/次'],
          marked: true,
        },
        {
          kind: 'choice',
          label: '摄盐情况(咸淡)',
          key: 'sltIntake',
          options: 'saleStatusList',
          marked: true,
        },
        { kind: 'choice', label: '目标值', key: 'targetSalt', options: 'saleStatusList', marked: true },
        { kind: 'choice', label: '心理调整', key: 'psychFeat', options: 'xinliStatusList', marked: true },
        { kind: 'choice', label: '遵医行为', key: 'compliBeh', options: 'xinliStatusList', marked: true },
        { kind: 'text', label: '辅助检查', key: 'auxiExam' },
      ],
    },
    {
      title: '用药情况',
      fields: [
        {
          kind: 'choice',
          label: '治疗方式',
          key: 'treatment',
          options: 'treatList',
          hideable: true,
          marked: true,
        },
        { kind: 'text', label: '其他治疗方式', key: 'treatmentOther', show: { key: 'treatment', is: '2' } },
        {
          kind: 'choice',
          label: '服药依从性',
          key: 'medicCompli',
          options: 'fuyaoList',
          marked: true,
          on: { change: selectYcx },
        },
        {
          kind: 'choice',
          label: '不规律服药原因',
          key: 'medicineNot',
          options: 'sfIrregularityList',
          marked: { key: 'medicCompli', is: INTERMITTENT },
          enable: { not: takesRegularly },
          on: { change: onMedicineNotChange },
        },
        {
          kind: 'text',
          label: '其他不规律服药原因',
          key: 'medicineOtherNot',
          show: { key: 'medicineNot', is: OTHER },
          enable: { not: takesRegularly },
        },
        { kind: 'choice', label: '药物不良反应', key: 'advDrugReac', options: 'sfBadList', marked: true },
        { kind: 'text', label: '不良反应', key: 'advDrugReacDescr' },
        {
          kind: 'slot',
          label: '用药用量',
          name: 'medication',
          key: 'hyptensFollowUpCurdrugstatList',
          wide: true,
        },
      ],
    },
    {
      title: '药食同源',
      show: { setting: 'appOptionConfig.medicatedDietHealth.value' },
      fields: [{ kind: 'slot', label: '膳食建议', name: 'dietary', key: 'dietaryList', wide: true }],
    },
    {
      title: '此次随访分类',
      fields: [
        {
          kind: 'choice',
          label: '此次随访分类',
          key: 'followupClass',
          options: 'sfTTypeList',
          enable: isFree,
          marked: true,
        },
        { kind: 'choice', label: '管控级别', key: 'riskLevel', options: 'sfRankList', clearable: true },
        { kind: 'text', label: '修改原因', key: 'updateReason' },
      ],
    },
    {
      title: '转诊',
      fields: [
        { kind: 'text', label: '转诊原因', key: 'reasonRef' },
        { kind: 'text', label: '机构及科别', key: 'refHosp' },
      ],
    },
    {
      title: '随访医生及下次随访时间',
      fields: [
        doctorField,
        {
          kind: 'date',
          label: '下次随访日期',
          key: 'nextFlupDate',
          enable: isFree,
          action: { label: '追加随访', run: appendNextDate, show: isFree },
        },
        { kind: 'photo', label: '拍照', key: 'photo', show: { setting: 'followPhoto' } },
        {
          kind: 'signature',
          label: '签名',
          key: 'residentSigna',
          show: { setting: 'followResidentSignaImg' },
        },
      ],
    },
  ],
}
