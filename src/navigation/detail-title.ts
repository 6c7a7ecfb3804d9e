import { findPage } from './registry'

const TITLE_PREFIXES: Readonly<Record<string, string | undefined>> = {
  edit: '编辑',
  create: '新建',
  add: '新建',
}

/** Titles that already say what the page does. All others get the suffix "详情" (details). */
const COMPLETE_TITLE_PATTERN = /随访|建档|专档|筛查问卷|签约|蓝牙测试/

/** Returns the title of a page that shows a resident's record, or an empty text for other pages. */
export function getDetailTitle(url: string, { type = '' }: { type?: string } = {}): string {
  const title = findPage(url)?.detailTitle
  if (!title) return ''
  return `${TITLE_PREFIXES[type] ?? ''}${title}${COMPLETE_TITLE_PATTERN.test(title) ? '' : '详情'}`
}
