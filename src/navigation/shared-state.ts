/** What pages, header and home page tell each other while the application runs. */
import { shallowReactive } from 'vue'
import type { MenuEntry, MenuModule } from '@/store/menu'

/** A request to leave a page that may have unsaved changes. */
export interface ExitRequest {
  kind: 'back' | 'system-back' | 'navbar-back' | 'navbar-home' | 'navbar-menu'
  /** Carries the exit out; a plain way back when left out. */
  exit?: () => void
}

export interface ExitGuard {
  /** The page's key on the stack. */
  key: number
  /** True when the page asks the doctor first and sees to the exit itself. */
  interceptUnsavedChangesExit(request: ExitRequest): boolean
}

export interface SwitchGuard {
  key: number
  hasUnsavedChanges(): boolean
}

interface NavigationState {
  /** The home page's cards, as far as the account may open them. */
  navMenuList: readonly MenuModule[]
  /** Handed to a check-up page just before it is opened: an archive or a follow-up. */
  navData?: { type: 'profile' | 'suifang'; data: Record<string, unknown> }
  /** The page that asks before the doctor moves on to another record of the resident. */
  switchMenuGuardPage?: SwitchGuard
  /** The page that asks before it is left with unsaved changes. */
  unsavedChangesExitGuardPage?: ExitGuard
  /** Where the doctor goes once the open record is saved. */
  pendingSwitchAfterSave?: { item: MenuEntry; curPageActive: string }
}

export const navigationState = shallowReactive<NavigationState>({ navMenuList: [] })
