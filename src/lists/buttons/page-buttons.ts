/** Which buttons a list offers: those that the server grants the account, else the usual ones. */
import { type ButtonConfig, getButtonConfig } from '@/store/permissions'

/** What is usual for its key needs no mention: where it stands, its colour and its icon. */
export interface PageButton extends Partial<ButtonConfig> {
  /** Its key, possibly followed by "?" and parameters. */
  path: string
  name: string
}

type Location = ButtonConfig['location']

const UPLOAD: PageButton = { path: 'batchUpload', name: '批量上传' }
const SHORT_ROW: readonly PageButton[] = [
  { path: 'handleCreate', name: '新建' },
  { path: 'handleEdit', name: '编辑' },
  { path: 'handleDel', name: '删除' },
]
const VISIT_ROW: readonly PageButton[] = [
  { path: 'handleCreate', name: '新建' },
  { path: 'infoPopupOpen', name: '检查' },
  { path: 'handleGoFamily', name: '签约' },
  { path: 'handleEdit', name: '编辑' },
  { path: 'handleSwitch', name: '转换' },
  { path: 'handleDel', name: '删除' },
]

/** By the code of the page. */
export const DEFAULT_PAGE_BUTTONS: Readonly<Record<string, readonly PageButton[] | undefined>> = {
  'follow-01': [
    { path: 'gotoCreat', name: '新建档案' },
    UPLOAD,
    { path: 'openUploadAll', name: '一键上传' },
    { path: 'handleEdit', name: '编辑' },
    { path: 'infoPopupOpen', name: '检查' },
    { path: 'goPersonSign', name: '签约' },
    { path: 'handleDel', name: '删除' },
  ],
  'follow-03': [
    UPLOAD,
    { path: 'heightDiagnose', name: '专档' },
    { path: 'heightVisit', name: '随访' },
    ...VISIT_ROW,
  ],
  'follow-04': [
    UPLOAD,
    { path: 'diabetesDiagnose', name: '专档' },
    { path: 'diabetesVisit', name: '随访' },
    ...VISIT_ROW,
  ],
  'follow-05-01': [UPLOAD, { path: 'copd-screening-form', name: '新建筛查问卷' }, ...SHORT_ROW],
  'follow-05-02': [
    UPLOAD,
    { path: 'copdDiagnose', name: '专档' },
    { path: 'copdVisit', name: '新建常规随访' },
    ...VISIT_ROW,
  ],
  'follow-05-03': [UPLOAD, { path: 'copdActiveVisit', name: '新建主动随访' }, ...SHORT_ROW],
  'follow-12': [UPLOAD, { path: 'commonVisit', name: '随访' }, ...VISIT_ROW],
}

export const keyOf = (button: PageButton): string => button.path.split('?')[0]!

/** Once the server grants any button of a page, only those count, in the tool bar and in the rows. */
export function choosePageButtons(
  granted: readonly PageButton[],
  fallback: readonly PageButton[],
  location: Location,
): readonly (PageButton & ButtonConfig)[] {
  const buttons = granted.length ? granted : fallback
  return buttons
    .map((button) => ({ ...getButtonConfig(button.path), ...button }))
    .filter((button) => button.location === location)
}
