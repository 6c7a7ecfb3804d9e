import { usePage } from '@/navigation/page'
import { platform } from '@/platform'

/** Forms say "refresh" once a record is saved. A list that they cover loads again when it is shown, once. */
export function listRefreshGuard(reload: (saved?: string) => void): void {
  let isHidden = false
  let pending: { saved?: string } | undefined

  const stopListening = platform.events.on('refresh', ({ saved }) => {
    if (isHidden) pending = { saved: saved ?? pending?.saved }
    else reload(saved)
  })
  usePage({
    hide() {
      isHidden = true
    },
    show() {
      isHidden = false
      if (!pending) return
      const { saved } = pending
      pending = undefined
      reload(saved)
    },
    unload: stopListening,
  })
}
