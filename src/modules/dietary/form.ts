/** A dietary follow-up: whom it is for, and what is recommended. */
import { isRecord, toText } from '@/common/values'
import { getDoctorOptions } from '@/dictionary/dict-data'
import { residentIdentityFields } from '@/forms/resident-boxes'
import { removeDigitGrouping } from '@/forms/typed-number'
import type { Form, FormDefinition, FormRecord } from '@/forms/types'
import type { ArchiveRow } from '@/records/archive'

/** A phone number that the doctor didn't type, and whose it is. */
interface CarriedPhone {
  phone: string
  hint: string
}

/**
 * What a follow-up notes of a resident, from the archive. A contact's number does when there is no own one. What the
 * archive lacks is empty: nothing of the resident who was chosen before may stay.
 */
export function getValuesFromArchive({ archive = {}, specPopClass }: Partial<ArchiveRow> = {}): FormRecord {
  const own = toText(archive.phoneNum || archive.personTel || archive.phone)
  const phone = removeDigitGrouping(own || toText(archive.contactTel || archive.contactPhone))
  const contact = toText(archive.contactName || archive.contact)
  const hint = own ? '本人电话自动带入' : `联系人${contact && `[${contact}]`}电话自动带入`
  return {
    phone,
    carriedPhone: { phone, hint } satisfies CarriedPhone,
    address: toText(archive.currentAdd || archive.address),
    populationClass: toText(specPopClass),
  }
}

const phoneHint = ({ record: { phone, carriedPhone } }: Form) =>
  isRecord(carriedPhone) && phone && carriedPhone.phone === phone ? toText(carriedPhone.hint) : ''

const [nameBox, numberBox] = residentIdentityFields.map((box) => ({ ...box, marked: true }))

export const dietaryForm: FormDefinition = {
  cards: [
    {
      title: '基本信息',
      fields: [
        { ...nameBox!, label: '居民姓名' },
        { ...numberBox!, label: '身份证号', placeholder: '请输入身份证' },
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
