/** Whom a visit is about: the first two fields of its form, whatever its kind. */
import { $toast } from '@/common/toast'
import type { Form, FormRecord, ResidentField } from '@/forms/types'
import { findPage } from '@/navigation/registry'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { identifyResident, type Resident } from '@/widgets/residents'
import { toCheckedIdNumber } from '@/widgets/whose-number'

const ARCHIVE_PAGE = recordKinds.profile.page

/** What a visit's record notes about the person without showing it. The next save takes the grid from the archive. */
export const PERSON_KEYS = [
  'infoNum',
  'residentId',
  'barcodeNum',
  'empiId',
  'sex',
  'specPopClass',
  'addFollowUpTimes',
  'divisionId',
  'infoDivisionId',
  'divisionName',
  'permanentAdd',
  'currentAdd',
]

const WHO = ['residentName', 'certNumId', ...PERSON_KEYS]

export const isPersonKey = (key: string): boolean => WHO.includes(key)

/** The visit can be saved at any moment, and must not join anything of the person before to the new one. */
const forget = ({ record }: Form): FormRecord =>
  Object.fromEntries(PERSON_KEYS.flatMap((key) => (key in record ? [[key, '']] : [])))

/** Tells the page that it is certain now whom the doctor means. */
function name(form: Form, person: FormRecord): void {
  form.fill(person)
  form.state.named = { certNumId: person.certNumId }
}

const take = (form: Form, { residentName, certNumId, infoNum, specPopClass, sex }: Resident): void =>
  name(form, { ...forget(form), residentName, certNumId, infoNum, specPopClass, sex })

/** Answers false when the doctor leaves for the new archive. */
async function offerArchive(residentName: string): Promise<boolean> {
  if (!findPage(ARCHIVE_PAGE)) {
    $toast('查找不到该居民信息')
    return true
  }
  const accepted = await platform.feedback.ask({
    title: '提示',
    content: '是否新建个人档案信息?',
    confirm: '是',
    cancel: '否',
  })
  if (!accepted) return true
  // The visit waits below: without the archive it can't be saved.
  await $goLevel2(ARCHIVE_PAGE, '', 'navigateTo', { type: 'create', residentName })
  return false
}

/** The doctor comes back with the archive that the named resident lacked. */
export async function fillInNewResident(form: Form, certNumId: string): Promise<void> {
  const resident = await identifyResident(certNumId)
  if (typeof resident === 'object') take(form, resident)
}

export const residentFields: readonly ResidentField<'residentName' | 'certNumId'>[] = [
  {
    kind: 'resident',
    label: '姓名',
    key: 'residentName',
    by: 'residentName',
    marked: true,
    on: { input: (form) => form.fill({ ...forget(form), certNumId: '' }) },
    settle(form, found) {
      if (typeof found === 'object') return take(form, found)
      return found.trim() && !form.record.certNumId ? offerArchive(found) : undefined
    },
  },
  {
    kind: 'resident',
    label: '身份证号',
    key: 'certNumId',
    by: 'certNumId',
    marked: true,
    placeholder: '请输入身份证号',
    on: { input: (form) => form.fill(forget(form)) },
    settle(form, found) {
      if (typeof found === 'object') return take(form, found)
      return name(form, { certNumId: toCheckedIdNumber(found) })
    },
  },
]
