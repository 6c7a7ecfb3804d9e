/*
 * Asks before a deletion, marking the question as destructive.
 */
import { platform } from '@/platform'

export const confirmDeletion = (content: string, title = '提示'): Promise<boolean> =>
  platform.feedback.ask({ title, content, confirm: '删除', destroys: true })
