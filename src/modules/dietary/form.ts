/** The form of a dietary follow-up: the resident's data and the recommended products. */
import { isRecord, toText } from '@/common/values'
import { getDoctorOptions } from '@/dictionary/dictionary-options'
import { residentIdentityFields } from '@/forms/resident-identity-fields'
import { removeDigitGrouping } from '@/forms/typed-number'
import type { Form, FormDefinition, FormRecord } from '@/forms/types'
import type { ArchiveRow } from '@/records/archive'

/** A phone number filled in from the archive. The hint tells whether it is the resident's own or a contact's. */
interface PhoneFromArchive {
  phone: string
  hint: string
}

/**
 * Returns the resident's values from the archive, with a contact's phone number if the resident has none. Values that
 * the archive lacks are empty, to replace those of another resident.
 */
export function getValuesFromArchive({ archive = {}, specPopClass }: Partial<ArchiveRow> = {}): FormRecord {
  const residentPhone = toText(archive.phoneNum || archive.personTel || archive.phone)
  const phone = removeDigitGrouping(residentPhone || toText(archive.contactTel || archive.contactPhone))
  const contactName = toText(archive.contactName || archive.contact)
  const phoneOriginHint = residentPhone
    ? '本人电话自动带入'
    : `联系人${contactName && `[${contactName}]`}电话自动带入`
  return {
    phone,
    carriedPhone: { phone, hint: phoneOriginHint } satisfies PhoneFromArchive,
    address: toText(archive.currentAdd || archive.address),
    populationClass: toText(specPopClass),
  }
}

const phoneHint = ({ record: { phone, carriedPhone } }: Form) =>
  isRecord(carriedPhone) && phone && carriedPhone.phone === phone ? toText(carriedPhone.hint) : ''

const [nameField, idNumberField] = residentIdentityFields.map((field) => ({ ...field, marked: true }))

export const dietaryForm: FormDefinition = {
  cards: [
    {
      title: '基本信息',
      fields: [
        { ...nameField!, label: '居民姓名' },
        { ...idNumberField!, label: '身份证号', placeholder: '请输入身份证' },
        { kind: 'date', label: '随访日期', key: 'visitDate', marked: true, nature: 'own' },
        {
          kind: 'number',
          label: '手机号码',
          key: 'phone',
          grouped: true,
          marked: true,
          placeholder: '请输入手机号码',
          note: phoneHint,
        },
        { kind: 'text', label: '现住址', key: 'address', placeholder: '请输入现住址' },
        {
          kind: 'select',
          label: '随访医生',
          key: 'doctorId',
          nameKey: 'doctorName',
          options: getDoctorOptions,
          searchable: true,
        },
        { kind: 'date', label: '下次随访日期', key: 'nextFlupDate', nature: 'own' },
      ],
    },
    {
      title: '人群分类',
      fields: [
        { kind: 'choices', label: '人群分类', key: 'populationClass', options: 'spopClassList', wide: true },
      ],
    },
    {
      title: '药食同源调理',
      fields: [
        {
          kind: 'slot',
          label: '药食同源调理',
          name: 'products',
          key: 'tcmData',
          namesItself: true,
          wide: true,
        },
      ],
    },
    {
      title: '其他信息',
      fields: [
        {
          kind: 'text',
          label: '随访备注',
          key: 'remark',
          lines: 3,
          wide: true,
          placeholder: '请输入备注信息',
        },
      ],
    },
  ],
}
