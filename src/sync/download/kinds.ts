/** The kinds of records that can be downloaded, in the order of the progress list. */
import { businessTables } from '@/database/business-tables'
import { type RecordKindName, recordKinds } from '@/records/kinds'
import type { SyncedTable } from '../merge/types'
import type { CopiedColumn } from './archives'
import {
  createVisitRowConverter,
  type RowConverter,
  toCommonFollowUpRow,
  toFamilyFileRow,
  toPersonSignRow,
  toProfileRow,
} from './to-rows'

export interface DownloadKind {
  /** The option in the synchronisation form. */
  code: string
  title: string
  /** The name in messages about failures. */
  subject: string
  /** Path below the server's context root. */
  path: string
  entry: SyncedTable
  /**
   * The lists of records in a page, and how to convert a record into a row. A list without a name is the page itself.
   */
  lists: readonly { name?: string; kind: RecordKindName; toRow: RowConverter; mayBeMissing?: true }[]
  /** Columns that are filled in from the resident's archive on this device. */
  fromArchives?: readonly CopiedColumn[]
  /**
   * SQL condition for the uploaded rows that a complete download has to return. Kinds whose records may lack a server
   * identifier have none.
   */
  covers?: string
}

export const downloadKinds: readonly DownloadKind[] = [
  {
    code: '2',
    title: '个人档案',
    subject: '个人档案',
    path: 'app/down/sys/baseInfoData',
    entry: businessTables.profile,
    lists: [{ kind: 'profile', toRow: toProfileRow }],
    covers: 'true',
  },
  {
    code: '4',
    title: '随访',
    subject: '随访数据',
    path: 'app/down/sys/followUpData',
    entry: businessTables.followUp,
    lists: [
      { name: 'hyptensFollowUp', kind: 'hypertension', toRow: createVisitRowConverter('hypertension') },
      { name: 'diabatesFollowUp', kind: 'diabetes', toRow: createVisitRowConverter('diabetes') },
    ],
    fromArchives: ['residentName', 'divisionId'],
    covers: `type IN (${recordKinds.hypertension.type}, ${recordKinds.diabetes.type})`,
  },
  {
    code: '3',
    title: '家庭档案',
    subject: '家庭档案',
    path: 'app/down/sys/famContractFormData',
    entry: businessTables.familyFile,
    lists: [{ kind: 'household', toRow: toFamilyFileRow }],
    covers: 'true',
  },
  {
    code: '5',
    title: '个人签约',
    subject: '个人签约',
    path: 'app/down/sys/perContractFormData',
    entry: businessTables.personSign,
    lists: [{ name: 'pcfList', kind: 'contract', toRow: toPersonSignRow }],
    fromArchives: ['residentName'],
  },
  {
    code: '6',
    title: '一般人群随访',
    subject: '一般人群随访数据',
    path: 'app/down/sys/commonFollowUpData',
    entry: businessTables.commonFollowUp,
    lists: [{ name: 'records', kind: 'general', toRow: toCommonFollowUpRow, mayBeMissing: true }],
    fromArchives: ['residentName', 'divisionId'],
    covers: 'true',
  },
]
