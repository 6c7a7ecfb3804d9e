/** The list of households, with the upload status of each household and of its members' visits. */
import { $toast } from '@/common/toast'
import SavedTimeCell from '@/lists/cells/SavedTimeCell.vue'
import { createYesNoOptions } from '@/lists/common-filters'
import { confirmAndDeleteRecords, getDeletionQuestion } from '@/lists/delete-records'
import type { ListConfig } from '@/lists/types'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { findLatestFamilyContractForm } from '@/records/household'
import { recordKinds } from '@/records/kinds'
import { omitTerminatedContracts } from '@/records/signing-states'
import { useAppStore } from '@/store/app'
import type { AskAboutConflicts } from '@/sync/conflicts/types'
import { uploadRecords } from '@/upload/upload'
import { endsAfterThisYear } from './contracts/contract'
import HouseholdCell from './HouseholdCell.vue'
import { defaultHouseholdFilters, type HouseholdRow, readHouseholds, uploadStatusNames } from './list-rows'
import MembersCell from './MembersCell.vue'
import { visitsUpload } from './upload-visits'
import { householdVisitStatuses } from './visit-status'

const { page, table, name } = recordKinds.household

/**
 * The prefix changes only the text. The value must stay the bare status, because `readHouseholds`
 * looks up its condition by it.
 */
const toStatusOptions = (statuses: readonly string[], prefix = '') =>
  statuses.map((status) => ({ value: status, text: `${prefix}${status}` }))

const renewalOptions = createYesNoOptions('本月度需签约/续约')

/**
 * `moreParams` is spread last so that a caller can replace a default, as `handleAddSign` does with
 * `mode`. The head's ID number identifies the resident, and `id` the household.
 */
const openHouseholdPage = (row: HouseholdRow, tabIndex: 0 | 1 | 2, moreParams = {}) =>
  $goLevel2(page, row.certNumId ?? '', 'navigateTo', {
    mode: 'info',
    type: 'edit',
    id: row.id,
    index: tabIndex,
    ...moreParams,
  })

/**
 * Opens the contract tab, unless the doctor declines or the latest contract runs beyond this year.
 * The question comes first, so the toast about the term appears only after a yes.
 */
async function handleAddSign(row: HouseholdRow): Promise<void> {
  if (!(await platform.feedback.ask({ title: '提示', content: '是否直接签约？' }))) return
  // Terminated contracts are left out before the latest is chosen. Otherwise one with a long term
  // could block a new contract although it no longer applies.
  const latestContract = findLatestFamilyContractForm(omitTerminatedContracts(row.form.contractFormList))
  // `latestContract` is undefined if no contract is left, so the check has to accept a missing
  // term.
  if (endsAfterThisYear(latestContract?.validTermYear)) $toast('当前时间内不可签约')
  // With an empty `mode`, the page returns to this list after the contract is signed.
  else await openHouseholdPage(row, 2, { mode: '', keepsList: true })
}

/**
 * The server assigns the house number when the head's archive is uploaded. It rejects households without a number,
 * unless the settings say otherwise.
 */
const canUploadHousehold = ({ houseNum }: HouseholdRow) =>
  useAppStore().setOptions.houseNumCheck === false || houseNum !== ''

/**
 * Joins the reading functions of `list-rows` with the cells and actions of the page. It is a
 * function because uploads need `ask`, which the caller supplies to settle conflicts. The filter
 * fields of the controls must be keys of `defaultHouseholdFilters`, since `load` receives their
 * values under these names.
 */
export const createHouseholdListConfig = (
  ask: AskAboutConflicts,
): ListConfig<HouseholdRow, typeof defaultHouseholdFilters> => ({
  filters: defaultHouseholdFilters,
  controls: [
    {
      control: 'choices',
      field: 'uploadStatus',
      label: '档案上传',
      options: toStatusOptions(uploadStatusNames, '家庭档案-'),
    },
    {
      control: 'choices',
      field: 'visitStatus',
      label: '随访上传',
      options: toStatusOptions(householdVisitStatuses),
    },
    { control: 'choice', field: 'renewal', options: renewalOptions },
    {
      control: 'calendar',
      field: 'createDate',
      counted: {
        tableName: table,
        dateField: 'createDate',
        popupTitle: '选择创建时间',
        triggerPlaceholder: '创建时间',
        countUnit: '户',
        quickRanges: ['week', 'month', 'lastMonth', 'currentYear'],
      },
    },
  ],
  load: readHouseholds,
  countText: (total) => `总户数：${total} 户`,
  columns: [
    { title: '户主', cell: HouseholdCell },
    { title: '家庭成员', cell: MembersCell },
    { title: '操作时间', cell: SavedTimeCell, onDemand: true },
  ],
  toolbar: {},
  actions: {
    // Tab 0 is opened for editing, 1 for visits and 2 for contracts.
    handleEdit: (row) => openHouseholdPage(row, 0),
    handleFollowup: {
      label: '随访',
      type: 'success',
      // `openFollowup` is passed in addition to the tab index, as a text and not as a number.
      run: (row) => openHouseholdPage(row, 1, { openFollowup: '1' }),
    },
    handleAddSign: { label: '签约', type: 'success', run: handleAddSign },
    handleDel: (row) => confirmAndDeleteRecords({ table, row, question: getDeletionQuestion(row, name) }),
  },
  ticks: {
    accepts: canUploadHousehold,
    // Belongs to `canUploadHousehold`: the steps have to be done in this order, because uploading
    // the head's archive is what yields the house number.
    refusal: () => '这户还没有家庭编号，请先上传户主的个人档案，再上传家庭档案',
  },
  // Uploads the households themselves. The visits of their members have their own upload under
  // `furtherUploads`.
  upload: (rows) => uploadRecords('household', rows, { ask }),
  uploadLabel: '家庭档案上传',
  asksInputter: false,
  furtherUploads: { handleFollowUpUpload: visitsUpload },
  emptyHint: '请先同步数据（在登录页），或在户主的个人档案中新建家庭档案',
})
