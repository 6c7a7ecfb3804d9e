/** What pages, header and home page tell each other while the application runs. */
import { shallowReactive } from 'vue'
import type { MenuEntry, MenuModule } from '@/store/menu'

interface NavigationState {
  /** The home page's cards, as far as the account may open them. */
  navMenuList: readonly MenuModule[]
  /** Handed to a check-up page just before it is opened: an archive or a follow-up. */
  navData?: { type: 'profile' | 'suifang'; data: Record<string, unknown> }
  /** Where the doctor goes once the open record is saved. */
  pendingSwitchAfterSave?: { item: MenuEntry; curPageActive: string }
}

export const navigationState = shallowReactive<NavigationState>({ navMenuList: [] })
