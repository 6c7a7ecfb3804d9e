import { usePage } from '@/navigation/page'
import { platform } from '@/platform'

/** Calls `reload` when a record has been saved. A hidden list reloads once, when it is shown again. */
export function listRefreshGuard(reload: (saved?: string) => void): void {
  let isHidden = false
  let pendingRefresh: { saved?: string } | undefined

  const stopListening = platform.events.on('refresh', ({ saved }) => {
    if (isHidden) pendingRefresh = { saved: saved ?? pendingRefresh?.saved }
    else reload(saved)
  })
  usePage({
    hide() {
      isHidden = true
    },
    show() {
      isHidden = false
      if (!pendingRefresh) return
      const { saved } = pendingRefresh
      pendingRefresh = undefined
      reload(saved)
    },
    unload: stopListening,
  })
}
