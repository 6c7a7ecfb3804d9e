import { findPage } from './registry'

const PREFIXES: Readonly<Record<string, string | undefined>> = { edit: '编辑', create: '新建', add: '新建' }

/** These say what the page does; any other title names a thing whose details are shown. */
const COMPLETE_TITLE = /随访|建档|专档|筛查问卷|签约|蓝牙测试/

/** What a record page is called, empty for a page that shows no single resident's record. */
export function getDetailTitle(url: string, { type = '' }: { type?: string } = {}): string {
  const title = findPage(url)?.detailTitle
  if (!title) return ''
  return `${PREFIXES[type] ?? ''}${title}${COMPLETE_TITLE.test(title) ? '' : '详情'}`
}
