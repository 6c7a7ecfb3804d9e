import { usePage } from '@/navigation/page'
import { platform } from '@/platform'

/** Forms say "refresh" once a record is saved. A list that they cover loads again when it is shown, once. */
export function listRefreshGuard(reload: () => void): void {
  let isHidden = false
  let isPending = false

  const stopListening = platform.events.on('refresh', () => {
    if (isHidden) isPending = true
    else reload()
  })
  usePage({
    hide() {
      isHidden = true
    },
    show() {
      isHidden = false
      if (!isPending) return
      isPending = false
      reload()
    },
    unload: stopListening,
  })
}
