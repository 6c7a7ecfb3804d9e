import { type PageHooks, platform } from '@/platform'
import { goBack } from './router'

/** Goes back from a resident's record; the list below loads again. */
export const navigateBackFromDetailPage = (): Promise<void> => goBack({ needRefresh: true })

/**
 * The back key on a record page closes an open popup first, then goes back. For
 * `usePage({ backPress: detailBackPressHadle })`; a page with popups of its own passes what closes the first one.
 */
export function detailBackPressHadle(
  from: Parameters<NonNullable<PageHooks['backPress']>>[0],
  interceptDetailBackPressForOpenPopup?: () => boolean,
): boolean {
  if (from !== 'backbutton' || platform.navigation.pages().length < 2) return false
  if (!interceptDetailBackPressForOpenPopup?.()) void navigateBackFromDetailPage()
  return true
}
