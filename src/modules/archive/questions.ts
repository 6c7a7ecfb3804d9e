/** The questions that the archive page asks the doctor. */
import { platform } from '@/platform'
import { type ArchiveRow, getMissingProfileFields } from '@/records/archive'
import type { StoredRecord } from '@/records/stored-record'
import type { Resident } from '@/widgets/residents'

const DUPLICATE_TITLE = '该居民已建档'
const getDuplicateMessage = ({ residentName, certNumId }: ArchiveRow) =>
  `证件号 ${certNumId} 已存在个人档案（${residentName || '姓名未知'}）。为避免重复建档，建议直接使用已有档案。`

export const confirmOpenExistingArchive = (existingArchive: ArchiveRow): Promise<boolean> =>
  platform.feedback.ask({
    title: DUPLICATE_TITLE,
    content: getDuplicateMessage(existingArchive),
    confirm: '打开已有档案',
    cancel: '继续填写',
  })

export const askAboutDuplicateArchive = (existingArchive: ArchiveRow): Promise<'open' | 'save' | 'cancel'> =>
  platform.feedback.decide({
    badge: '⚠️',
    title: DUPLICATE_TITLE,
    content: getDuplicateMessage(existingArchive),
    options: [
      { answer: 'open', label: '打开已有档案', tip: '在已有档案中修改', tone: 'primary' },
      { answer: 'save', label: '仍要另存一份', tip: '该居民将有两份档案', tone: 'warning' },
    ],
    cancel: '继续填写',
  })

/** Asks whether to replace the entered values with those of the resident's archive. */
export const confirmReplaceForm = ({ residentName, certNumId }: Resident): Promise<boolean> =>
  platform.feedback.ask({
    title: '替换已填的内容？',
    content: `已填的内容会换成${residentName}（${certNumId}）档案中的内容。`,
    confirm: '替换',
    cancel: '继续填写',
    destroys: true,
  })

/** Asks whether to clear the form, because its values come from the archive of a resident with another ID number. */
export const confirmClearForm = ({ residentName, certNumId }: Resident): Promise<boolean> =>
  platform.feedback.ask({
    title: '身份证号已更换',
    content: `已填的内容来自${residentName}（${certNumId}）的档案，不能用于他人。`,
    confirm: '清空重填',
    cancel: '改回原号码',
    destroys: true,
  })

/**
 * Asks whether it is still the same resident. If so, a save corrects name and ID number in all of the resident's
 * records.
 */
export const confirmIdentityCorrection = (
  formerRecord: StoredRecord,
  newRecord: StoredRecord,
): Promise<boolean> =>
  platform.feedback.ask({
    title: '姓名和身份证号都已更改',
    content: `这份档案是${formerRecord.residentName}（${formerRecord.certNumId}）的，现在改为${newRecord.residentName}（${newRecord.certNumId}）。\n如果是另一位居民，请取消后新建档案。`,
    confirm: '是同一人，更正',
    cancel: '取消',
  })

export const confirmSaveIncomplete = (record: StoredRecord, completeness: string): Promise<boolean> =>
  platform.feedback.ask({
    title: '档案不完整',
    content: `当前档案完整率 ${completeness}%，以下内容未填写：\n${getMissingProfileFields(record).join('、')}\n是否仍要保存？`,
    confirm: '强制保存',
    cancel: '继续填写',
  })
