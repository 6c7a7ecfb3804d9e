/** "一键上传": sends all that waits, kind after kind, and keeps count for whoever shows it. */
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
  OFFERED_KINDS,
  type OfferedKind,
  SENDING_ORDER,
  type WaitingRows,
} from './waiting'

const FIRST_PERCENT = 25

interface Count {
  total: number
  success: number
  fail: number
}

const perKind = <Value>(make: () => Value) =>
  Object.fromEntries(OFFERED_KINDS.map(({ kind }) => [kind, make()])) as Record<OfferedKind, Value>

export function useUploadAll() {
  /** What came of the latest upload of each kind stays until the next one. */
  const uploadAllInfo = reactive(perKind<Count>(() => ({ total: 0, success: 0, fail: 0 })))
  const uploadAllData = shallowRef<WaitingRows>(perKind(() => []))
  const uploadAllType = ref<number[]>([1, 2, 3])
  const loading = ref(false)
  /** Nothing is shown before the first run. */
  const current = ref<number>()
  /** Of which kind the server is asked what it holds. */
  const checking = ref('')
  /** What waits in other lists. */
  const elsewhere = shallowRef<Awaited<ReturnType<typeof countWaitingElsewhere>>>([])
  const isNoData = computed(() => Object.values(uploadAllData.value).every((rows) => !rows.length))

  async function search(): Promise<void> {
    try {
      const waiting = await findWaitingRows()
      elsewhere.value = await countWaitingElsewhere(waiting)
      uploadAllData.value = waiting
    } catch (error) {
      console.error('查询未上传数据失败', error)
      uploadAllData.value = perKind(() => [])
      $toast('查询失败，请重试')
    }
    for (const { kind } of OFFERED_KINDS) uploadAllInfo[kind].total = uploadAllData.value[kind].length
  }

  /** After an interruption the next run goes on from here: a second time would undo a colleague's correction. */
  function leaveOut(kind: OfferedKind): void {
    uploadAllData.value = { ...uploadAllData.value, [kind]: [] }
    uploadAllInfo[kind].total = 0
  }

  /** Answers false when the server gave no results: the kinds after this one wait for the next time. */
  async function uploadOne(
    kind: OfferedKind,
    inputter: Inputter | undefined,
    notes: string[],
    onProgress: (n: number) => void,
  ) {
    const outcome = await uploadRecords(kind, uploadAllData.value[kind], {
      inputter,
      replacesInputter: true,
      deviceId: false,
      isEverything: true,
      onAsking(isAsking) {
        checking.value = isAsking ? recordKinds[kind].name : ''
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
    if (loading.value) return
    const chosen = OFFERED_KINDS.filter(({ value }) => uploadAllType.value.includes(value)).map(
      ({ kind }) => kind,
    )
    const kinds = SENDING_ORDER.filter((kind) => chosen.includes(kind) && uploadAllData.value[kind].length)
    // Not all kinds are chosen from the start, and what waits may be of the others.
    if (!kinds.length) return void $toast('所选类别没有未上传的数据，请勾选要上传的类别')
    loading.value = true
    current.value = FIRST_PERCENT
    const total = kinds.reduce((sum, kind) => sum + uploadAllData.value[kind].length, 0)
    const notes: string[] = []
    let before = 0
    try {
      for (const kind of kinds) {
        const isAnswered = await uploadOne(kind, inputter, notes, (done) => {
          current.value = FIRST_PERCENT + Math.floor(((100 - FIRST_PERCENT) * (before + done)) / total)
        })
        if (!isAnswered) return
        before += uploadAllData.value[kind].length
        leaveOut(kind)
      }
      if (Object.values(uploadAllInfo).some(({ fail }) => fail > 0)) notes.unshift('有部分上传失败')
      if (notes.length) $toast(notes.join('，'))
      await search()
      current.value = 100
    } catch (error) {
      console.error('一键上传失败', error)
      $toast(translateError(error))
    } finally {
      loading.value = false
      checking.value = ''
      platform.events.emit('refresh', { refresh: true })
    }
  }

  return {
    uploadAllInfo,
    uploadAllData,
    uploadAllType,
    loading,
    current,
    checking,
    isNoData,
    elsewhere,
    search,
    uploadAll,
  }
}
