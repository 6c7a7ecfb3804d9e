/** The list of personal contracts. */

import { getAnalysisIdCard } from '@/common/id-card'
import type { TableRow } from '@/database/schema'
import ResidentCell from '@/lists/cells/ResidentCell.vue'
import SavedTimeCell from '@/lists/cells/SavedTimeCell.vue'
import {
  combineFilters,
  filterByDays,
  filterByGrid,
  filterByResident,
  filterByUploadStatus,
  NO_FILTER,
  uploadStatusList,
} from '@/lists/common-filters'
import { confirmAndDeleteRecords, getDeletionQuestion } from '@/lists/delete-records'
import { createListPage } from '@/lists/list-page'
import { type RowWithForm, readListPage } from '@/lists/query/page-query'
import type { ListConfig } from '@/lists/types'
import { $goLevel2 } from '@/navigation/shortcuts'
import { recordKinds } from '@/records/kinds'
import { uploadRecords } from '@/upload/upload'
import ContractCell from './ContractCell.vue'

const { page, table, name } = recordKinds.contract

/**
 * `as const` keeps the literal names, from which ContractRow picks its columns. A name added here
 * is thus both read from the table and known to the type.
 */
const LIST_COLUMNS = [
  'id',
  'residentName',
  'certNumId',
  'signaTime',
  'validTermYear',
  'uploadStatus',
  'reason',
  'lastTime',
] as const

/**
 * Of the stored form, load requests just `no`, which isUploaded needs.
 */
type ContractRow = RowWithForm<Pick<TableRow<'personSign'>, (typeof LIST_COLUMNS)[number]>> & {
  /**
   * Not a column: load calculates it from the ID number.
   */
  age: number | ''
}

/**
 * Has its own type because a bare `[]` in `defaultFilters` would be inferred as an array that
 * accepts no days under strict checks.
 */
const NO_SELECTED_DAYS: readonly string[] = []
const defaultFilters = {
  searchText: '',
  divisionId: '',
  uploadStatus: NO_FILTER,
  signaTime: NO_SELECTED_DAYS,
}

/** Contracts that the server has numbered can only be changed on the server. */
const isUploaded = ({ uploadStatus, form }: ContractRow) => uploadStatus === '已上传' && Boolean(form.no)

/**
 * The type decides what openContract does with the id: 'edit' opens that row itself, while
 * 'create' copies it into a new contract.
 */
const openContractPage = (type: 'edit' | 'create', { id, certNumId }: ContractRow) =>
  $goLevel2(page, certNumId ?? '', 'navigateTo', { type, id })

const contractListConfig: ListConfig<ContractRow, typeof defaultFilters> = {
  filters: defaultFilters,
  controls: [
    { control: 'choice', field: 'uploadStatus', options: uploadStatusList },
    { control: 'days', field: 'signaTime', label: '签约日期' },
  ],
  async load({ searchText, divisionId, uploadStatus, signaTime }, pagination) {
    // Whatever the page query returns besides the rows goes on to the list unchanged, through
    // `counts`.
    const { rows, ...counts } = await readListPage<ContractRow>(
      {
        table,
        conditions: combineFilters(
          filterByResident(searchText),
          filterByGrid(divisionId),
          filterByUploadStatus(table, uploadStatus),
          filterByDays('signaTime', signaTime),
        ),
        columns: LIST_COLUMNS,
        formFields: ['no'],
        order: ['lastTime'],
      },
      pagination,
    )
    // Adds the age after the query, so the list can't filter or sort by it in the database.
    return { rows: rows.map((row) => ({ ...row, age: getAnalysisIdCard(row.certNumId, 'age') })), ...counts }
  },
  countText: (total) => `共 ${total} 份签约`,
  columns: [
    { title: '姓名', cell: ResidentCell },
    { title: '操作时间', cell: SavedTimeCell, onDemand: true },
    { title: '签约', cell: ContractCell, card: 'left' },
  ],
  toolbar: {
    handleCreate1: {
      label: '新建签约',
      icon: 'plus',
      // Passes no id, so openContract starts a blank contract instead of copying one.
      run: () => $goLevel2(page, '', 'navigateTo', { type: 'create1' }),
    },
  },
  actions: {
    handleEdit: (row) => openContractPage('edit', row),
    // Not withheld for uploaded contracts, unlike handleEdit. A contract that can no longer be
    // changed here can still serve as the source of a new one, which starts without the old `id`
    // and `no`.
    handleCreate: (row) => openContractPage('create', row),
    handleDel: (row) => confirmAndDeleteRecords({ table, row, question: getDeletionQuestion(row, name) }),
  },
  withholds: { handleEdit: isUploaded },
  ticks: { accepts: (row) => !isUploaded(row), refusal: () => '请不要选择已上传过的数据' },
  upload: (rows) => uploadRecords('contract', rows, { deviceId: false }),
  asksInputter: false,
  emptyHint: '请先同步数据（在登录页），或新建一份签约',
}

export default createListPage(contractListConfig)
