/**
 * A page with a form guards its unsaved changes for as long as it is open. No move closes it over them without a
 * question, whoever asks for the move; who has asked already saves or drops the changes first.
 */
import { type NavigationService, type OpenPage, platform } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap'
import { askUnsavedChanges } from './choices'
import { returnToPage } from './open-record'

export interface UnsavedChangesGuard {
  /** What has the changes, when it isn't the page itself. */
  subject?(): string | undefined
  hasUnsavedChanges(): boolean
  /** False when something keeps the page from it, and the doctor has been told what. */
  save(): Promise<boolean>
  /** The doctor doesn't want them. What is edited from then on counts again. */
  dropChanges(): void
}

/** What is written in a popup above a page counts only once it is confirmed there. */
export interface PopupGuard {
  /** Tells the popups of a page apart. */
  name: string
  hasUnsavedChanges(): boolean
  /** All that is written in it. */
  read(): unknown
  /** Closes it, unless the doctor wants to go on writing: then the answer is false. */
  leave(): Promise<boolean>
}

type Key = Pick<OpenPage, 'key'>

const guards = new Map<OpenPage['key'], UnsavedChangesGuard>()
const popups = new Map<PopupGuard, OpenPage['key']>()

/** Answers the function that ends it. */
export function guardUnsavedChanges({ key }: Key, guard: UnsavedChangesGuard): () => void {
  guards.set(key, guard)
  const stopAsking = platform.runtime.askBeforeClosing(guard.hasUnsavedChanges)
  return () => {
    guards.delete(key)
    stopAsking()
  }
}

/** From when it opens until it closes. Answers the function that ends it. */
export function guardPopup({ key }: Key, popup: PopupGuard): () => void {
  popups.set(popup, key)
  const stopAsking = platform.runtime.askBeforeClosing(popup.hasUnsavedChanges)
  return () => {
    popups.delete(popup)
    stopAsking()
  }
}

/** Those of the page in which something is written, the topmost first. */
export const findChangedPopups = ({ key }: Key): PopupGuard[] =>
  [...popups].flatMap(([popup, page]) => (page === key && popup.hasUnsavedChanges() ? popup : [])).reverse()

export const countGuardedPages = (): number => guards.size

export const findPageGuard = ({ key }: Key): UnsavedChangesGuard | undefined => guards.get(key)

const ALL = Number.POSITIVE_INFINITY

/** The topmost pages with unsaved changes, from the top down. */
function changedPages(count: number): OpenPage[] {
  const closing = platform.navigation.pages().reverse().slice(0, count)
  return closing.filter(
    (page) => findPageGuard(page)?.hasUnsavedChanges() || findChangedPopups(page).length > 0,
  )
}

export const hasUnsavedChanges = (count = ALL): boolean => changedPages(count).length > 0

/** False when the doctor stays. */
async function settleChanges(guard: UnsavedChangesGuard): Promise<boolean> {
  const subject = guard.subject?.()
  const answer = await askUnsavedChanges(subject)
  if (answer === 'cancel' || (answer === 'primary' && !(await guard.save()))) return false
  if (answer === 'secondary') guard.dropChanges()
  // Each subject has a question of its own.
  const isDone = !guard.hasUnsavedChanges() || guard.subject?.() === subject
  return isDone || settleChanges(guard)
}

/** For a move that closes this many pages. False when the doctor stays, with the page in question on top. */
export async function confirmLeaving(count = ALL): Promise<boolean> {
  for (const page of changedPages(count)) {
    if (!(await returnToPage(page))) return false
    for (const popup of findChangedPopups(page)) if (!(await popup.leave())) return false
    const guard = findPageGuard(page)
    if (guard?.hasUnsavedChanges() && !(await settleChanges(guard))) return false
  }
  return true
}

async function unlessStaying(count: number, move: () => Promise<void>): Promise<void> {
  if (!hasUnsavedChanges(count) || (await confirmLeaving(count))) await move()
}

const askBeforeReplacing: MethodWrapper<NavigationService['replace']> = (replace, ...to) =>
  unlessStaying(1, () => replace(...to))

const askBeforeRelaunching: MethodWrapper<NavigationService['relaunch']> = (relaunch, ...to) =>
  unlessStaying(ALL, () => relaunch(...to))

const askBeforeGoingBack: MethodWrapper<NavigationService['back']> = (back, delta = 1) => {
  const { navigation } = platform
  const left = navigation.pages().length - delta
  // Pages above the one in question may have been closed by then.
  return unlessStaying(delta, () => back(navigation.pages().length - left))
}

export function installNavigationGuards(): void {
  const { navigation } = platform
  wrapMethod(navigation, 'replace', askBeforeReplacing)
  wrapMethod(navigation, 'relaunch', askBeforeRelaunching)
  wrapMethod(navigation, 'back', askBeforeGoingBack)
}
