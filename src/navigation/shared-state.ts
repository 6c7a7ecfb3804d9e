/** What pages, header and home page tell each other while the application runs. */
import { shallowReactive } from 'vue'
import type { MenuEntry, MenuModule } from '@/store/menu'

/** An archive or a follow-up, from which a check-up begins. */
export interface HandedOverRecord {
  type: 'profile' | 'suifang'
  data: Record<string, unknown>
}

interface NavigationState {
  /** The home page's cards, as far as the account may open them. */
  navMenuList: readonly MenuModule[]
  /** Handed to a check-up page just before it is opened. */
  navData?: HandedOverRecord
  /** Where the doctor goes once the open record is saved. */
  pendingSwitchAfterSave?: { item: MenuEntry; curPageActive: string }
}

export const navigationState = shallowReactive<NavigationState>({ navMenuList: [] })
