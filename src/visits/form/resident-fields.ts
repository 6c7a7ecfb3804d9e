/** The form fields that select the resident of a visit. */
import { $toast } from '@/common/toast'
import type { Form, FormRecord, ResidentField } from '@/forms/types'
import { findPage } from '@/navigation/registry'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { normalizeAndCheckIdNumber } from '@/widgets/id-number-owner'
import { identifyResident, type Resident } from '@/widgets/residents'

const ARCHIVE_PAGE = recordKinds.profile.page

/**
 * Keys of the resident's details that the record stores and the form doesn't show. A save reads a missing grid from the
 * archive.
 */
export const RESIDENT_DETAIL_KEYS = [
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

const RESIDENT_KEYS = ['residentName', 'certNumId', ...RESIDENT_DETAIL_KEYS]

export const isResidentKey = (key: string): boolean => RESIDENT_KEYS.includes(key)

/**
 * Returns empty details to replace the former resident's. The visit can be saved at any moment, and must not combine two
 * residents.
 */
const createBlankResidentDetails = ({ record }: Form): FormRecord =>
  Object.fromEntries(RESIDENT_DETAIL_KEYS.flatMap((key) => (key in record ? [[key, '']] : [])))

/** Setting `named` tells the page that the doctor has finished selecting the resident. */
function setResident(form: Form, resident: FormRecord): void {
  form.fill(resident)
  form.state.named = { certNumId: resident.certNumId }
}

const fillInResident = (
  form: Form,
  { residentName, certNumId, infoNum, specPopClass, sex }: Resident,
): void =>
  setResident(form, {
    ...createBlankResidentDetails(form),
    residentName,
    certNumId,
    infoNum,
    specPopClass,
    sex,
  })

/** Offers to create an archive for an unknown name. Returns false if the doctor leaves the visit to do so. */
async function offerNewArchive(residentName: string): Promise<boolean> {
  if (!findPage(ARCHIVE_PAGE)) {
    $toast('查找不到该居民信息')
    return true
  }
  const isAccepted = await platform.feedback.ask({
    title: '提示',
    content: '是否新建个人档案信息?',
    confirm: '是',
    cancel: '否',
  })
  if (!isAccepted) return true
  // The visit stays open below, because it can't be saved without the archive.
  await $goLevel2(ARCHIVE_PAGE, '', 'navigateTo', { type: 'create', residentName })
  return false
}

/** Runs when the doctor returns after creating the archive. */
export async function fillInNewResident(form: Form, certNumId: string): Promise<void> {
  const resident = await identifyResident(certNumId)
  if (typeof resident === 'object') fillInResident(form, resident)
}

export const residentFields: readonly ResidentField<'residentName' | 'certNumId'>[] = [
  {
    kind: 'resident',
    label: '姓名',
    key: 'residentName',
    by: 'residentName',
    marked: true,
    on: { input: (form) => form.fill({ ...createBlankResidentDetails(form), certNumId: '' }) },
    settle(form, found) {
      if (typeof found === 'object') return fillInResident(form, found)
      return found.trim() && !form.record.certNumId ? offerNewArchive(found) : undefined
    },
  },
  {
    kind: 'resident',
    label: '身份证号',
    key: 'certNumId',
    by: 'certNumId',
    marked: true,
    placeholder: '请输入身份证号',
    on: { input: (form) => form.fill(createBlankResidentDetails(form)) },
    settle(form, found) {
      if (typeof found === 'object') return fillInResident(form, found)
      return setResident(form, { certNumId: normalizeAndCheckIdNumber(found) })
    },
  },
]
