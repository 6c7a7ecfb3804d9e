/** A phone hands a picture over when it has it ready. The doctor may have saved by then, or gone on to the next resident. */
import { onScopeDispose, watch } from 'vue'
import { getCamera } from '@/common/images'
import { $toast } from '@/common/toast'
import type { Form } from './types'

/**
 * During a save, or while an earlier record is looked at, the picture waits. It becomes part of no other record, and the
 * doctor hears of one that comes too late for its own.
 */
export function useCamera() {
  let isGone = false
  onScopeDispose(() => {
    isGone = true
  })
  return async (
    { state }: Form,
    take: (picture: string) => void,
    ...how: Parameters<typeof getCamera>
  ): Promise<void> => {
    const { residentSince } = state
    const picture = await getCamera(...how)
    if (!picture) return
    const isBusy = () => state.saving === true || state.locked === true || state.undecided === true
    const takeOurs = () => {
      if (!isGone && state.residentSince === residentSince) take(picture)
      else $toast('照片来晚了，没有存进原来的记录，请打开那份记录重新拍照')
    }
    if (isBusy()) watch(isBusy, takeOurs, { flush: 'sync', once: true })
    else takeOurs()
  }
}
