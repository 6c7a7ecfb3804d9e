/** The configuration that all visit lists share. */
import { h } from 'vue'
import { storedTimeToDay } from '@/common/dates'
import PopulationTags from '@/lists/cells/PopulationTags.vue'
import ResidentCell from '@/lists/cells/ResidentCell.vue'
import SavedTimeCell from '@/lists/cells/SavedTimeCell.vue'
import { uploadStatusList } from '@/lists/common-filters'
import { confirmAndDeleteRecords, getDeletionQuestion } from '@/lists/delete-records'
import type { ListConfig } from '@/lists/types'
import { findPage } from '@/navigation/registry'
import { $goLevel2 } from '@/navigation/shortcuts'
import type { ChoiceStorageKey } from '@/store/remembered-choices'
import { type UploadKindName, uploadRecords } from '@/upload/upload'
import { getConversionKinds } from '../choose-conversion-kind'
import KindTabs from '../KindTabs.vue'
import { getVisitRecordKind, type VisitKindName } from '../kind'
import { HOUSEHOLD_PAGE, handleGoFamily, handleSwitch, openVisitPage } from './actions'
import { appendList, defaultVisitFilters, quarterStatusList, type VisitFilters } from './filters'
import { isVisitComplete, readVisits, type VisitRow } from './read-visits'
import VisitDatesCell from './VisitDatesCell.vue'
import VisitStatusCell from './VisitStatusCell.vue'

interface VisitListOptions {
  /**
   * Has to be a kind of visit and of upload at once, since it selects the table and is also passed
   * to `uploadRecords`.
   */
  name: VisitKindName & UploadKindName
  /** Stores the selected filters. Without it the list always opens unfiltered. */
  filterStorageKey?: ChoiceStorageKey
  /** Addresses of pages that the toolbar opens, by the key of the button. */
  opens: Readonly<Record<string, string>>
  /** Which visits can be selected for the upload. */
  uploads: 'complete' | 'all'
}

/**
 * A button whose address `findPage` doesn't find gets no action. The check runs once, when the
 * configuration is created, so pages must be registered by then.
 */
const createToolbarActions = (opens: VisitListOptions['opens']) =>
  Object.fromEntries(
    Object.entries(opens)
      .filter(([, address]) => findPage(address))
      .map(([key, address]) => [key, () => $goLevel2(address)]),
  )

/**
 * Binds the shared list to one kind. The controls fill the fields of `VisitFilters`, `load` passes
 * them with the page to `readVisits`, and the resulting rows reach the cells, the row actions and
 * the upload. Parts that depend on the kind or on registered pages are spread in conditionally, so
 * their keys are absent rather than undefined.
 */
export function createVisitListConfig({
  name,
  filterStorageKey,
  opens,
  uploads,
}: VisitListOptions): ListConfig<VisitRow, VisitFilters> {
  const kind = getVisitRecordKind(name)
  const { table, type, buttons } = kind
  // The type goes along with the table because several kinds can store their visits in the same
  // one.
  const countedTableAndType = { tableName: table, type }
  return {
    pageCode: buttons,
    ...(kind.tab && { tabs: () => h(KindTabs, { current: name, isList: true }) }),
    filterStorageKey,
    filters: defaultVisitFilters,
    controls: [
      { control: 'choice', field: 'uploadStatus', options: uploadStatusList },
      { control: 'choice', field: 'append', options: appendList },
      { control: 'choice', field: 'quarterComplete', options: quarterStatusList },
      { control: 'quarter', field: 'followupDate', label: '随访时间', counted: countedTableAndType },
      { control: 'calendar', field: 'nextFlupDateRange', counted: countedTableAndType },
      { control: 'switch', field: 'checked', label: '查看历史' },
      { control: 'days', field: 'lastTime', label: '保存时间', namesButton: false },
      { control: 'days', field: 'followupDateRange', label: '随访时间' },
    ],
    load: (filters, page) => readVisits(kind, filters, page),
    columns: [
      { title: '姓名', cell: ResidentCell, card: 'left' },
      { title: '疾病分类', cell: PopulationTags, card: 'right' },
      { title: '操作时间', cell: SavedTimeCell, onDemand: true },
      { title: '随访 / 下次随访', cell: VisitDatesCell },
      { title: '状态', cell: VisitStatusCell, card: 'left' },
    ],
    toolbar: createToolbarActions(opens),
    actions: {
      handleCreate: (row) => openVisitPage(kind, 'create', row),
      ...(findPage(HOUSEHOLD_PAGE) && { handleGoFamily }),
      handleEdit: (row) => openVisitPage(kind, 'edit', row),
      ...(getConversionKinds(name).length > 0 && {
        // Exists only if `getConversionKinds` returns at least one kind for this list; the handler
        // then asks which one to use.
        handleSwitch: (row) => handleSwitch(name, row),
      }),
      // Shows the day in the question, because only the day tells a resident's visits apart.
      handleDel: (row) => {
        // The day is appended to the kind's name in full-width brackets. A visit without a date
        // adds nothing, so the question has no empty brackets.
        const day = row.followupDate ? `（${storedTimeToDay(row.followupDate)}）` : ''
        return confirmAndDeleteRecords({ table, row, question: getDeletionQuestion(row, kind.name + day) })
      },
    },
    checkups: { table, type: 'suifang' },
    ticks:
      uploads === 'complete' ? { accepts: isVisitComplete, refusal: () => '请选择档案完整情况=100%' } : {},
    // Takes the rows as they were ticked. The choice between 'complete' and 'all' acts earlier,
    // through `accepts` in `ticks`, which is left out for 'all'.
    upload: (rows, inputter) => uploadRecords(name, rows, { inputter }),
    emptyHint: '请先同步数据（在登录页），或新建一条随访',
  }
}
