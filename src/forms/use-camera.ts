/**
 * Takes photos for a form. Phones deliver them late: the doctor may have saved the record or opened another one by then.
 */
import { onScopeDispose, watch } from 'vue'
import { getCamera } from '@/common/images'
import { $toast } from '@/common/toast'
import type { Form } from './types'

/**
 * Returns a function that takes a photo and passes it to `onPicture`. The photo waits while the form is locked or saved.
 * If the form shows another record by then, the photo is dropped and the doctor is told.
 */
export function useCamera() {
  let isPageClosed = false
  onScopeDispose(() => {
    isPageClosed = true
  })
  return async (
    { state }: Form,
    onPicture: (picture: string) => void,
    ...cameraOptions: Parameters<typeof getCamera>
  ): Promise<void> => {
    const { residentSince } = state
    const picture = await getCamera(...cameraOptions)
    if (!picture) return
    const isFormBusy = () => state.saving === true || state.locked === true || state.undecided === true
    const handOverPicture = () => {
      if (!isPageClosed && state.residentSince === residentSince) onPicture(picture)
      else $toast('照片来晚了，没有存进原来的记录，请打开那份记录重新拍照')
    }
    if (isFormBusy()) watch(isFormBusy, handOverPicture, { flush: 'sync', once: true })
    else handOverPicture()
  }
}
