/**
 * Protects the unsaved changes of open pages: any navigation that would close such a page asks the doctor first. Code
 * that has already asked saves or drops the changes before it navigates.
 */
import { type NavigationService, type OpenPage, platform } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap-method'
import { returnToPage } from './open-record'
import { askUnsavedChanges } from './unsaved-changes-questions'

export interface UnsavedChangesGuard {
  /** Names the form with the changes, if it isn't the page itself. */
  subject?(): string | undefined
  hasUnsavedChanges(): boolean
  /** Returns false if the page can't be saved. The doctor has then been told why. */
  save(): Promise<boolean>
  /** Discards the changes. Afterwards only new changes count as unsaved. */
  dropChanges(): void
}

/** Protects the input in a popup. It becomes part of the page only when the doctor confirms the popup. */
export interface PopupGuard {
  /** Unique among the popups of a page. */
  name: string
  hasUnsavedChanges(): boolean
  /** Returns everything that was entered in the popup. */
  read(): unknown
  /** Asks the doctor, then closes the popup. Returns false if the doctor wants to continue editing. */
  requestClose(): Promise<boolean>
}

type PageWithKey = Pick<OpenPage, 'key'>

const guardByPage = new Map<OpenPage['key'], UnsavedChangesGuard>()
const pageKeyByPopup = new Map<PopupGuard, OpenPage['key']>()

/** Returns the function that removes the guard. */
export function guardUnsavedChanges({ key }: PageWithKey, guard: UnsavedChangesGuard): () => void {
  guardByPage.set(key, guard)
  const stopAskingBeforeClosing = platform.runtime.askBeforeClosing(guard.hasUnsavedChanges)
  return () => {
    guardByPage.delete(key)
    stopAskingBeforeClosing()
  }
}

/** Called when the popup opens. Returns the function that removes the guard when it closes. */
export function guardPopup({ key }: PageWithKey, popup: PopupGuard): () => void {
  pageKeyByPopup.set(popup, key)
  const stopAskingBeforeClosing = platform.runtime.askBeforeClosing(popup.hasUnsavedChanges)
  return () => {
    pageKeyByPopup.delete(popup)
    stopAskingBeforeClosing()
  }
}

/** Returns the page's popups with unsaved input, the topmost first. */
export const findChangedPopups = ({ key }: PageWithKey): PopupGuard[] =>
  [...pageKeyByPopup]
    .flatMap(([popup, page]) => (page === key && popup.hasUnsavedChanges() ? popup : []))
    .reverse()

export const countGuardedPages = (): number => guardByPage.size

export const findPageGuard = ({ key }: PageWithKey): UnsavedChangesGuard | undefined => guardByPage.get(key)

const ALL_PAGES_COUNT = Number.POSITIVE_INFINITY

/** Returns those of the topmost `count` pages that have unsaved changes, from the top down. */
function findChangedPages(count: number): OpenPage[] {
  const pagesToClose = platform.navigation.pages().reverse().slice(0, count)
  return pagesToClose.filter(
    (page) => findPageGuard(page)?.hasUnsavedChanges() || findChangedPopups(page).length > 0,
  )
}

export const hasUnsavedPages = (count = ALL_PAGES_COUNT): boolean => findChangedPages(count).length > 0

/** Asks the doctor whether to save. Returns false if the doctor stays on the page. */
async function saveOrDropChanges(guard: UnsavedChangesGuard): Promise<boolean> {
  const subject = guard.subject?.()
  const answer = await askUnsavedChanges(subject)
  if (answer === 'cancel' || (answer === 'primary' && !(await guard.save()))) return false
  if (answer === 'secondary') guard.dropChanges()
  // Asks again if the remaining changes belong to another form.
  const isEverythingAnswered = !guard.hasUnsavedChanges() || guard.subject?.() === subject
  return isEverythingAnswered || saveOrDropChanges(guard)
}

/**
 * Asks about unsaved changes in the topmost `count` pages. Returns false if the doctor stays, and shows the page with
 * the changes.
 */
export async function confirmLeaving(count = ALL_PAGES_COUNT): Promise<boolean> {
  for (const page of findChangedPages(count)) {
    if (!(await returnToPage(page))) return false
    for (const popup of findChangedPopups(page)) if (!(await popup.requestClose())) return false
    const guard = findPageGuard(page)
    if (guard?.hasUnsavedChanges() && !(await saveOrDropChanges(guard))) return false
  }
  return true
}

async function changePageAfterConfirming(count: number, changePage: () => Promise<void>): Promise<void> {
  if (!hasUnsavedPages(count) || (await confirmLeaving(count))) await changePage()
}

const askBeforeReplacing: MethodWrapper<NavigationService['replace']> = (replace, ...args) =>
  changePageAfterConfirming(1, () => replace(...args))

const askBeforeRelaunching: MethodWrapper<NavigationService['relaunch']> = (relaunch, ...args) =>
  changePageAfterConfirming(ALL_PAGES_COUNT, () => relaunch(...args))

const askBeforeGoingBack: MethodWrapper<NavigationService['back']> = (back, delta = 1) => {
  const { navigation } = platform
  const remainingPageCount = navigation.pages().length - delta
  // Counts the steps anew, because the question may have closed some of the pages.
  return changePageAfterConfirming(delta, () => back(navigation.pages().length - remainingPageCount))
}

export function installNavigationGuards(): void {
  const { navigation } = platform
  wrapMethod(navigation, 'replace', askBeforeReplacing)
  wrapMethod(navigation, 'relaunch', askBeforeRelaunching)
  wrapMethod(navigation, 'back', askBeforeGoingBack)
}
