import type { FormRecord } from '@/forms/types'
import { platform } from '@/platform'

const nameOf = ({ residentName, certNumId }: FormRecord) => `${residentName}（${certNumId}）`

/** Asks what a saved visit becomes that now bears another resident's ID number: "new" leaves the saved one alone. */
export const askWhoseVisit = (saved: FormRecord, now: FormRecord) =>
  platform.feedback.decide<'new' | 'same'>({
    badge: '⚠️',
    title: '居民已更换',
    content: `已保存的这条随访是${nameOf(saved)}的`,
    options: [
      {
        answer: 'new',
        label: '另存为新的随访',
        tip: `为${nameOf(now)}新建，原来的随访不变`,
        tone: 'primary',
      },
      { answer: 'same', label: '更正原来的随访', tip: `改到${nameOf(now)}名下`, tone: 'warning' },
    ],
  })
