/** Which buttons a list offers: those that the server grants the account, else the usual ones. */
import { type ButtonConfig, getButtonConfig } from '@/store/permissions'

/** What is usual for its key needs no mention: where it stands, its colour and its icon. */
export interface PageButton extends Partial<ButtonConfig> {
  /** Its key, possibly followed by "?" and parameters. */
  path: string
  name: string
}

type Location = ButtonConfig['location']

/** Buttons under their usual names. */
const usual = (...paths: readonly string[]): PageButton[] =>
  paths.map((path) => ({ path, name: getButtonConfig(path).label ?? path }))

const SHORT_ROW = ['handleCreate', 'handleEdit', 'handleDel']
const VISIT_ROW = [
  'handleCreate',
  'infoPopupOpen',
  'handleGoFamily',
  'handleEdit',
  'handleSwitch',
  'handleDel',
]

/** By the code of the page. */
export const DEFAULT_PAGE_BUTTONS: Readonly<Record<string, readonly PageButton[] | undefined>> = {
  'follow-01': usual(
    'gotoCreat',
    'batchUpload',
    'openUploadAll',
    'handleEdit',
    'infoPopupOpen',
    'goPersonSign',
    'handleDel',
  ),
  'follow-03': usual('batchUpload', 'heightDiagnose', 'heightVisit', ...VISIT_ROW),
  'follow-04': usual('batchUpload', 'diabetesDiagnose', 'diabetesVisit', ...VISIT_ROW),
  'follow-05-01': usual('batchUpload', 'copd-screening-form', ...SHORT_ROW),
  'follow-05-02': usual('batchUpload', 'copdDiagnose', 'copdVisit', ...VISIT_ROW),
  'follow-05-03': usual('batchUpload', 'copdActiveVisit', ...SHORT_ROW),
  'follow-12': usual('batchUpload', 'commonVisit', ...VISIT_ROW),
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
