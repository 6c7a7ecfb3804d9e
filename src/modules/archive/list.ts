/** Defines the columns, filters and buttons of the archive list. */

import { withLoadingMask } from '@/common/loading-mask'
import { $toast } from '@/common/toast'
import { isBlank } from '@/common/values'
import { getContractPageQuery } from '@/contracts/next-contract'
import PopulationTags from '@/lists/cells/PopulationTags.vue'
import ResidentCell from '@/lists/cells/ResidentCell.vue'
import SavedTimeCell from '@/lists/cells/SavedTimeCell.vue'
import { uploadStatusList } from '@/lists/common-filters'
import { confirmAndDeleteRecords, getDeletionQuestion } from '@/lists/delete-records'
import type { ListConfig } from '@/lists/types'
import { findPage } from '@/navigation/registry'
import { $goLevel2 } from '@/navigation/shortcuts'
import { recordKinds } from '@/records/kinds'
import { uploadRecords } from '@/upload/upload'
import ArchiveStatusCell from './ArchiveStatusCell.vue'
import {
  type ArchiveFilters,
  completenessOptions,
  defaultArchiveFilters,
  type ListedArchive,
  readArchives,
  specPopClassList,
} from './list-rows'

/**
 * `page` is the path that the create and edit actions open, while `buttons` serves as the list's
 * page code.
 */
const { page, buttons } = recordKinds.profile
const contractPagePath = recordKinds.contract.page

/**
 * The loading mask covers only the preparation of the query, not the navigation. An error in
 * either step is logged and shown as a toast, so the caller gets no rejection. The list offers
 * this action only if findPage knows the contract page; otherwise the spread adds nothing.
 */
async function goPersonSign(row: ListedArchive) {
  try {
    const pageQuery = await withLoadingMask('加载中...', () => getContractPageQuery(row))
    await $goLevel2(contractPagePath, row.certNumId ?? '', 'navigateTo', pageQuery)
  } catch (error) {
    console.error('查询个人签约失败', error)
    $toast('跳转出错了')
  }
}

/**
 * The control fields must be keys of the default filters, because their values reach readArchives
 * in that object. The cells and actions then receive the rows that it returns.
 */
export const archiveListConfig: ListConfig<ListedArchive, ArchiveFilters> = {
  pageCode: buttons,
  filters: defaultArchiveFilters,
  controls: [
    { control: 'choice', field: 'specPopClass', options: specPopClassList },
    { control: 'choice', field: 'uploadStatus', options: uploadStatusList },
    { control: 'choice', field: 'ziliaoStatus', options: completenessOptions },
  ],
  load: readArchives,
  columns: [
    { title: '姓名', cell: ResidentCell, card: 'left' },
    { title: '人群', cell: PopulationTags, card: 'right' },
    { title: '状态', cell: ArchiveStatusCell },
    { title: '操作时间', cell: SavedTimeCell, card: 'left' },
  ],
  toolbar: {
    // No ID number is passed, and any type other than 'edit' makes openArchive start from a blank
    // record.
    gotoCreat: () => $goLevel2(page, '', 'navigateTo', { mode: 'info', type: 'create' }),
  },
  actions: {
    // openArchive finds the stored row by `id`, not by the ID number, which may be missing here
    // and can be shared by two residents.
    handleEdit: ({ id, certNumId }) =>
      $goLevel2(page, certNumId ?? '', 'navigateTo', { mode: 'info', type: 'edit', id }),
    ...(findPage(contractPagePath) && { goPersonSign }),
    handleDel: (row) =>
      confirmAndDeleteRecords({ table: 'profile', row, question: getDeletionQuestion(row, '的个人档案') }),
  },
  checkups: { table: 'profile', type: 'profile' },
  ticks: {
    // An archive without a rate can be ticked, although neither completeness option lists it.
    // Otherwise the whole-number part must be 100: "100.00" is parsed as 100 and accepted, "87" is
    // refused. The rate is read from the form, so readArchives has to request that field.
    accepts: ({ form: { compeleteRate } }) =>
      isBlank(compeleteRate) || Number.parseInt(String(compeleteRate), 10) === 100,
    refusal: () => '请选择档案完整情况=100%',
  },
  upload: (rows, inputter) => uploadRecords('profile', rows, { inputter }),
  emptyHint: '请先同步个人档案（在登录页），或新建一份',
}
