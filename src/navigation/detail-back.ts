import { errorText } from '@/common/errors'
import { type PageHooks, platform } from '@/platform'
import { restoreDetailMenuIfOnDetailPage } from './detail-pages'
import { navigationState } from './shared-state'

/** Goes back from a resident's record; the list below loads again. */
export async function navigateBackFromDetailPage(): Promise<void> {
  try {
    await platform.navigation.back()
  } catch (error) {
    console.error('返回失败', errorText(error))
    return
  }
  restoreDetailMenuIfOnDetailPage()
  platform.events.emit('refresh', { refresh: true })
}

/**
 * The back key on a record page closes an open popup first, then asks about unsaved changes, then goes back. For
 * `usePage({ backPress: detailBackPressHadle })`; a page with popups of its own passes what closes the first one.
 */
export function detailBackPressHadle(
  from: Parameters<NonNullable<PageHooks['backPress']>>[0],
  interceptDetailBackPressForOpenPopup?: () => boolean,
): boolean {
  const pages = platform.navigation.pages()
  if (from !== 'backbutton' || pages.length < 2) return false
  if (interceptDetailBackPressForOpenPopup?.()) return true
  const guard = navigationState.unsavedChangesExitGuardPage
  const asksFirst =
    guard?.key === pages.at(-1)?.key &&
    guard?.interceptUnsavedChangesExit({ kind: 'system-back', exit: navigateBackFromDetailPage })
  if (!asksFirst) void navigateBackFromDetailPage()
  return true
}
