/** Lists damaged database files. They are large, and only the doctor can decide when to delete them. */
import { ref } from 'vue'
import { formatBytes } from '@/common/text'
import {
  deleteDamagedDatabase,
  exportDamagedDatabase,
  listDamagedDatabases,
} from '@/database/health/damaged-databases'
import { type FileEntry, platform } from '@/platform'

/**
 * Exporting leaves the file in place, and closing the dialog without a choice does nothing. Errors
 * aren't caught here but reach offerActionsAndReload, which tells the doctor.
 */
async function offerFileActions({ name, size }: FileEntry): Promise<void> {
  const { feedback } = platform
  const choice = await feedback.decide({
    title: '损坏的原数据文件',
    content: `${name}（${formatBytes(size)}）`,
    options: [
      {
        answer: 'export',
        label: '导出文件',
        tip: '只交给管理员，尝试找回未上传的数据：里面有全部居民的资料',
        tone: 'primary',
      },
      { answer: 'remove', label: '删除文件', tip: '释放存储空间，删除后无法找回', tone: 'warning' },
    ],
  })
  if (choice === 'export') await exportDamagedDatabase(name)
  if (choice !== 'remove') return
  // Deleting needs a second confirmation because, unlike deleted records, the file can't be
  // brought back.
  const isConfirmed = await feedback.ask({
    title: '删除原数据文件',
    content: '删除后无法找回，是否删除？',
    confirm: '删除',
    destroys: true,
  })
  if (isConfirmed) await deleteDamagedDatabase(name)
}

/**
 * The list starts empty and fills once the first load finishes, so the caller can render at once
 * without waiting.
 */
export function useDamagedFiles() {
  const damagedFiles = ref<FileEntry[]>([])
  const loadDamagedFiles = async () => {
    damagedFiles.value = await listDamagedDatabases()
  }
  async function offerActionsAndReload(file: FileEntry): Promise<void> {
    try {
      await offerFileActions(file)
      // Reloads after every choice that ends without an error, even a cancelled one, so the list
      // matches the files on the device. If the action fails, the reload is skipped and the old
      // list stays.
      await loadDamagedFiles()
    } catch (error) {
      console.error('处理原数据文件失败', error)
      platform.feedback.toast({ text: '操作失败，请重试' })
    }
  }
  // Nobody awaits this first load, so its error has to be caught here. It is only logged, since
  // the doctor hasn't asked for anything yet.
  loadDamagedFiles().catch((error) => console.error('读取原数据文件失败', error))
  return { files: damagedFiles, manageFile: offerActionsAndReload }
}
