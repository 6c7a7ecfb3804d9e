import { platform } from '@/platform'

/** Asked before something goes that can't be brought back with a tap. */
export const confirmDeletion = (content: string, title = '提示'): Promise<boolean> =>
  platform.feedback.ask({ title, content, confirm: '删除', destroys: true })
