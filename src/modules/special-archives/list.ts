/** The lists of special archives. An archive is removed from its list as soon as the server has accepted it. */
import { getAnalysisIdCard } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { toText } from '@/common/values'
import {
  deleteSpecialArchive,
  readSpecialArchives,
  type SpecialArchiveEntry,
} from '@/database/special-archives'
import ResidentCell from '@/lists/cells/ResidentCell.vue'
import UploadStatusCell from '@/lists/cells/UploadStatusCell.vue'
import { getDeletionQuestion } from '@/lists/delete-records'
import { createListPage } from '@/lists/list-page'
import type { ListConfig, ListRow } from '@/lists/types'
import { findPage } from '@/navigation/registry'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { uploadRecords } from '@/upload/upload'
import ArchiveDateCell from './ArchiveDateCell.vue'
import type { SpecialArchiveForm } from './form'

interface SpecialArchiveRow extends ListRow {
  /**
   * Empty if no age can be derived from the ID number.
   */
  age: number | ''
  documentDate: string
  uploadStatus: '已上传' | '未上传'
  reason: string
}

/**
 * Turns a stored entry into the values that the list shows. The ID number doubles as the row's id,
 * and deletion finds the archive by it. Only the stored status 1 counts as uploaded. Saving sets
 * 2, so an edited archive shows as `未上传`.
 */
function toListRow(entry: SpecialArchiveEntry): SpecialArchiveRow {
  const certNumId = toText(entry.certNumId)
  return {
    id: certNumId,
    certNumId,
    residentName: toText(entry.residentName),
    age: getAnalysisIdCard(certNumId, 'age'),
    documentDate: toText(entry.documentDate),
    uploadStatus: toText(entry.uploadStatus) === '1' ? '已上传' : '未上传',
    reason: toText(entry.reason),
  }
}

/**
 * Runs while this module is loaded, once for each kind. `findPage` is therefore asked only then:
 * if the archive's page isn't registered by that time, the list gets neither the create button nor
 * the edit action, because spreading `undefined` adds nothing.
 */
function createArchiveListConfig(
  kind: SpecialArchiveForm['kind'],
): ListConfig<SpecialArchiveRow, Record<string, never>> {
  const { page, storedAs: storageKey, disease, name: title } = recordKinds[kind]

  /** Deletes the archive for good. Other records are only marked as deleted. */
  async function confirmAndDeleteArchive(row: SpecialArchiveRow): Promise<void> {
    const question = { title: '警告', content: getDeletionQuestion(row, title), destroys: true }
    if (!(await platform.feedback.ask(question))) return
    deleteSpecialArchive(storageKey, toText(row.certNumId))
    $toast('删除成功')
    // Must follow the deletion, so that lists which reload on this event no longer find the
    // archive.
    platform.events.emit('refresh', { refresh: true })
  }

  return {
    filters: {},
    controls: [],
    // Reads the whole list for each page and cuts out the rows. Page numbers start at 1: page 2
    // with size 20 takes the rows at index 20 to 39. A page past the end is empty. There are no
    // filters, so both counts are the full length.
    async load(_filters, { number, size }) {
      const rows = readSpecialArchives(storageKey).map(toListRow)
      const pageRows = rows.slice((number - 1) * size, number * size)
      return { rows: pageRows, total: rows.length, listed: rows.length }
    },
    countText: (total) => `共 ${total} 份专档`,
    columns: [
      { title: '姓名', cell: ResidentCell, card: 'left' },
      { title: '建档日期', cell: ArchiveDateCell, card: 'right' },
      { title: '状态', cell: UploadStatusCell, card: 'left' },
    ],
    toolbar: {
      ...(findPage(page) && {
        create: { label: `${disease.name}建档`, icon: 'plus', run: () => $goLevel2(page) },
      }),
    },
    actions: {
      ...(findPage(page) && {
        // Uses the same `mode` and `type` as `specialArchiveRoute`. The page finds the archive by
        // `certNumId`.
        handleEdit: ({ certNumId }) =>
          $goLevel2(page, toText(certNumId), 'navigateTo', { mode: 'info', type: 'edit', certNumId }),
      }),
      handleDel: confirmAndDeleteArchive,
    },
    ticks: {},
    upload: (rows, inputter) => uploadRecords(kind, rows, { inputter }),
    emptyHint: '专档随居民的第一次随访建立，也可以在随访中生成，上传后离开这里',
  }
}

/** Has the shape of a module with a default export, which `showList` expects. */
export const hypertensionArchiveListModule = {
  default: createListPage(createArchiveListConfig('hypertensionArchive')),
}
export const diabetesArchiveListModule = {
  default: createListPage(createArchiveListConfig('diabetesArchive')),
}
export const copdArchiveListModule = { default: createListPage(createArchiveListConfig('copdArchive')) }
