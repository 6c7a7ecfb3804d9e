/** "一键上传": uploads all waiting records, one kind after another, and counts the results. */
import { computed, reactive, ref, shallowRef } from 'vue'
import { translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { loadUploadKind } from '../kinds'
import type { Inputter } from '../types'
import { uploadRecords } from '../upload'
import {
  countWaitingElsewhere,
  findWaitingRows,
  KINDS_IN_SENDING_ORDER,
  UPLOAD_ALL_KINDS,
  type UploadAllKind,
  type WaitingRows,
} from './waiting'

const INITIAL_PROGRESS_PERCENT = 25

interface UploadCounts {
  total: number
  success: number
  fail: number
}

const createValuePerKind = <Value>(createValue: () => Value) =>
  Object.fromEntries(UPLOAD_ALL_KINDS.map(({ kind }) => [kind, createValue()])) as Record<
    UploadAllKind,
    Value
  >

export function useUploadAll() {
  /** The number of waiting records of each kind, and the results of its latest upload. */
  const uploadAllInfo = reactive(createValuePerKind<UploadCounts>(() => ({ total: 0, success: 0, fail: 0 })))
  const uploadAllData = shallowRef<WaitingRows>(createValuePerKind(() => []))
  const uploadAllType = ref<number[]>([1, 2, 3])
  const isUploading = ref(false)
  /** Progress in percent; undefined until an upload starts. */
  const progressPercent = ref<number>()
  /** Name of the kind whose records are being compared with the server, or an empty text. */
  const checkedKindName = ref('')
  /** Counts of waiting records that this popup doesn't upload, by kind. */
  const waitingElsewhere = shallowRef<Awaited<ReturnType<typeof countWaitingElsewhere>>>([])
  const isNoData = computed(() => Object.values(uploadAllData.value).every((rows) => !rows.length))

  async function loadWaitingRows(): Promise<void> {
    try {
      const waitingRows = await findWaitingRows()
      waitingElsewhere.value = await countWaitingElsewhere(waitingRows)
      uploadAllData.value = waitingRows
    } catch (error) {
      console.error('查询未上传数据失败', error)
      uploadAllData.value = createValuePerKind(() => [])
      $toast('查询失败，请重试')
    }
    for (const { kind } of UPLOAD_ALL_KINDS) uploadAllInfo[kind].total = uploadAllData.value[kind].length
  }

  /**
   * Called when a kind is finished. If a later kind fails, the next attempt must not send this one again, because that
   * could overwrite a colleague's corrections.
   */
  function clearWaitingRows(kind: UploadAllKind): void {
    uploadAllData.value = { ...uploadAllData.value, [kind]: [] }
    uploadAllInfo[kind].total = 0
  }

  /** Returns false if the server gave no results for some records. The remaining kinds then wait for the next upload. */
  async function uploadWaitingRows(
    kind: UploadAllKind,
    inputter: Inputter | undefined,
    notes: string[],
    onProgress: (processedCount: number) => void,
  ) {
    const outcome = await uploadRecords(kind, uploadAllData.value[kind], {
      inputter,
      replacesInputter: true,
      deviceId: false,
      isEverything: true,
      onAsking(isAsking) {
        checkedKindName.value = isAsking ? recordKinds[kind].name : ''
      },
      kind: (await loadUploadKind(kind)).amongAll,
      onProgress,
    })
    notes.push(...outcome.notes)
    if (!outcome.isAnswered) $toast(outcome.message)
    if (!outcome.isAnswered && !outcome.written) return false
    Object.assign(uploadAllInfo[kind], { success: outcome.written, fail: outcome.fail })
    return outcome.isAnswered
  }

  async function uploadAll(inputter?: Inputter): Promise<void> {
    if (isUploading.value) return
    const selectedKinds = UPLOAD_ALL_KINDS.filter(({ value }) => uploadAllType.value.includes(value)).map(
      ({ kind }) => kind,
    )
    const kindsToSend = KINDS_IN_SENDING_ORDER.filter(
      (kind) => selectedKinds.includes(kind) && uploadAllData.value[kind].length,
    )
    // Only some kinds are selected by default, so the waiting records may be of other kinds.
    if (!kindsToSend.length) return void $toast('所选类别没有未上传的数据，请勾选要上传的类别')
    isUploading.value = true
    progressPercent.value = INITIAL_PROGRESS_PERCENT
    const totalCount = kindsToSend.reduce((sum, kind) => sum + uploadAllData.value[kind].length, 0)
    const notes: string[] = []
    let finishedCount = 0
    try {
      for (const kind of kindsToSend) {
        const isAnswered = await uploadWaitingRows(kind, inputter, notes, (processedCount) => {
          progressPercent.value =
            INITIAL_PROGRESS_PERCENT +
            Math.floor(((100 - INITIAL_PROGRESS_PERCENT) * (finishedCount + processedCount)) / totalCount)
        })
        if (!isAnswered) return
        finishedCount += uploadAllData.value[kind].length
        clearWaitingRows(kind)
      }
      if (Object.values(uploadAllInfo).some(({ fail }) => fail > 0)) notes.unshift('有部分上传失败')
      if (notes.length) $toast(notes.join('，'))
      await loadWaitingRows()
      progressPercent.value = 100
    } catch (error) {
      console.error('一键上传失败', error)
      $toast(translateError(error))
    } finally {
      isUploading.value = false
      checkedKindName.value = ''
      platform.events.emit('refresh', { refresh: true })
    }
  }

  return {
    uploadAllInfo,
    uploadAllData,
    uploadAllType,
    loading: isUploading,
    current: progressPercent,
    checkedKindName,
    isNoData,
    waitingElsewhere,
    loadWaitingRows,
    uploadAll,
  }
}
