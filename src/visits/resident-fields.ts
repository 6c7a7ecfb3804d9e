/** Whom a visit is about: the first two fields of every form that follows a chronic disease. */
import type { Form, ResidentField } from '@/forms/types'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import type { Resident } from '@/widgets/residents'

/** The grid belongs to the resident: the next save takes it from the archive. */
const take = (form: Form, { residentName, certNumId }: Resident) =>
  form.fill({ residentName, certNumId, divisionId: '' })

async function offerArchive(residentName: string): Promise<void> {
  const accepted = await platform.feedback.ask({
    title: '提示',
    content: '是否新建个人档案信息?',
    confirm: '是',
    cancel: '否',
  })
  if (!accepted) return
  const item = JSON.stringify({ residentName, certNumId: '' })
  await $goLevel2('/pages/demo/info/index?type=create', '', 'redirectTo', { item })
}

export const residentFields: readonly ResidentField<'residentName' | 'certNumId'>[] = [
  {
    kind: 'resident',
    label: '姓名',
    key: 'residentName',
    by: 'residentName',
    marked: true,
    // The visit can be saved at any moment, and must not join a new name to the ID number of the person before.
    on: { input: (form) => form.fill({ certNumId: '', divisionId: '' }) },
    async settle(form, found) {
      if (typeof found === 'object') take(form, found)
      else if (found.trim()) await offerArchive(found)
    },
  },
  {
    kind: 'resident',
    label: '身份证号',
    key: 'certNumId',
    by: 'certNumId',
    marked: true,
    placeholder: '请输入身份证号',
    on: { input: (form) => form.fill({ divisionId: '' }) },
    settle(form, found) {
      if (typeof found === 'object') take(form, found)
    },
  },
]
