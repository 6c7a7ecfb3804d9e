import { usePage } from '@/navigation/page'
import { platform } from '@/platform'

/** Calls `reload` when a record has been saved. A hidden list reloads once, when it is shown again. */
export function listRefreshGuard(reload: (saved?: string) => void): void {
  let isListHidden = false
  let pendingRefresh: { saved?: string } | undefined

  const stopListening = platform.events.on('refresh', ({ saved }) => {
    if (isListHidden) pendingRefresh = { saved: saved ?? pendingRefresh?.saved }
    else reload(saved)
  })
  usePage({
    hide() {
      isListHidden = true
    },
    show() {
      isListHidden = false
      if (!pendingRefresh) return
      const { saved } = pendingRefresh
      pendingRefresh = undefined
      reload(saved)
    },
    unload: stopListening,
  })
}
