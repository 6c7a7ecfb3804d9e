import { type PageHooks, platform } from '@/platform'
import { goBack } from './router'

/** Goes back from a resident's record and reloads the lists. */
export const navigateBackFromDetailPage = (): Promise<void> => goBack({ needRefresh: true })

/**
 * Handles the back key on a record page: closes an open popup first, otherwise goes back. Used as `usePage({ backPress:
 * detailBackPressHadle })`. Pages with popups of their own also pass a function that closes the first one and returns
 * whether there was one.
 */
export function detailBackPressHadle(
  from: Parameters<NonNullable<PageHooks['backPress']>>[0],
  interceptDetailBackPressForOpenPopup?: () => boolean,
): boolean {
  if (from !== 'backbutton' || platform.navigation.pages().length < 2) return false
  if (!interceptDetailBackPressForOpenPopup?.()) void navigateBackFromDetailPage()
  return true
}
