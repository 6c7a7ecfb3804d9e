/** The households of the doctor's villages, with who of them is still to be visited or uploaded. */
import dayjs from 'dayjs'
import { $toast } from '@/common/toast'
import type { TableRow } from '@/database/schema'
import ResidentCell from '@/lists/cells/ResidentCell.vue'
import { deleteRecords, deletionOf } from '@/lists/delete-records'
import { contains } from '@/lists/query/condition'
import { readPage, type WithForm } from '@/lists/query/page-query'
import type { ListConfig } from '@/lists/types'
import {
  ANY,
  allOf,
  hasUploadStatus,
  isInGrid,
  isWithin,
  options,
  uploadStatusList,
} from '@/lists/usual-filters'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { findLatestFamilyContractForm } from '@/records/household'
import { recordKinds } from '@/records/kinds'
import { useAppStore } from '@/store/app'
import { isBeyondNextYear } from './contracts'
import HouseholdCell from './HouseholdCell.vue'
import MembersCell from './MembersCell.vue'

const { page, table, name } = recordKinds.household

const COLUMNS = [
  'id',
  'headResidentName AS residentName',
  'headCertNum AS certNumId',
  ...['houseNum', 'familyMembers', 'divisionId', 'createDate', 'uploadStatus', 'reason'],
  'syncOrphanRevertedToNotUploadedAt',
]

type Known = Pick<
  TableRow<'familyFile'>,
  | 'id'
  | 'houseNum'
  | 'familyMembers'
  | 'divisionId'
  | 'createDate'
  | 'uploadStatus'
  | 'reason'
  | 'syncOrphanRevertedToNotUploadedAt'
>
export type HouseholdRow = WithForm<Known & { residentName: string | null; certNumId: string | null }>

const NO_DAYS: readonly string[] = []
const filters = {
  searchText: '',
  divisionId: '',
  uploadStatus: ANY,
  /** "1" ends before the next month begins. */
  renewal: ANY,
  createDate: NO_DAYS,
}

const renewalList = options('本月度需签约/续约', { value: '1', text: '是' }, { value: '2', text: '否' })
const nextMonth = () => dayjs().add(1, 'month').startOf('month').valueOf()

const open = (row: HouseholdRow, index: 0 | 1 | 2, more = {}) =>
  $goLevel2(page, row.certNumId ?? '', 'navigateTo', {
    mode: 'info',
    type: 'edit',
    id: row.id,
    index,
    ...more,
  })

async function handleAddSign(row: HouseholdRow): Promise<void> {
  if (!(await platform.feedback.ask({ title: '提示', content: '是否直接签约？' }))) return
  const latest = findLatestFamilyContractForm(row.form.contractFormList)
  if (isBeyondNextYear(latest?.validTermYear)) $toast('当前时间内不可签约')
  else await open(row, 2)
}

/** The server takes a household in by its number, so one without is linked first. */
const isUploadable = ({ houseNum }: HouseholdRow) =>
  useAppStore().setOptions.houseNumCheck === false || houseNum !== ''

export const householdList: ListConfig<HouseholdRow, typeof filters> = {
  buttons: [
    { path: 'batchUpload', name: '家庭档案上传' },
    { path: 'handleEdit', name: '编辑' },
    { path: 'handleFollowup', name: '随访', type: 'success' },
    { path: 'handleAddSign', name: '签约', type: 'purple' },
    { path: 'handleDel', name: '删除' },
  ],
  filters,
  controls: [
    { control: 'choice', field: 'uploadStatus', options: uploadStatusList },
    { control: 'choice', field: 'renewal', options: renewalList },
    { control: 'days', field: 'createDate', label: '创建时间' },
  ],
  load: ({ searchText, divisionId, uploadStatus, renewal, createDate }, window) =>
    readPage<HouseholdRow>(
      {
        table,
        conditions: allOf(
          searchText !== '' &&
            (/\d/.test(searchText)
              ? contains('headCertNum', searchText)
              : contains('familyMembers', searchText)),
          isInGrid(divisionId),
          hasUploadStatus(table, uploadStatus),
          isWithin('createDate', createDate),
          renewal !== ANY && {
            column: 'signingTime',
            operator: 'between',
            values: renewal === '1' ? [0, nextMonth()] : [nextMonth() + 1, Number.MAX_SAFE_INTEGER],
          },
        ),
        columns: COLUMNS,
        formFields: ['familyMemberList', 'contractFormList'],
        order: ['createDate'],
      },
      window,
    ),
  countText: (total) => `共 ${total} 户`,
  columns: [
    { title: '户主', cell: ResidentCell, card: 'left' },
    { title: '家庭档案', cell: HouseholdCell },
    { title: '家庭成员', cell: MembersCell },
  ],
  toolbar: {},
  actions: {
    handleEdit: (row) => open(row, 0),
    handleFollowup: (row) => open(row, 1, { openFollowup: '1' }),
    handleAddSign,
    handleDel: (row) => deleteRecords({ table, row, question: deletionOf(row, name) }),
  },
  ticks: { accepts: isUploadable, refusal: () => '临时档案不支持上传，请先关联后再操作' },
  emptyHint: '请先同步数据，或在户主的个人档案中新建家庭档案',
}
