/** State that the pages, the header and the home page share. */
import { shallowReactive } from 'vue'
import type { MenuEntry, MenuModule } from '@/store/menu'

/** The archive or the visit from which a new check-up is created. */
export interface RecordForNewCheckup {
  type: 'profile' | 'suifang'
  data: Record<string, unknown>
}

interface NavigationState {
  /** The home page's modules that the account may open. */
  navMenuList: readonly MenuModule[]
  /** Read by a check-up page when it opens. */
  navData?: RecordForNewCheckup
  /** The menu entry that opens after the current record is saved. */
  pendingSwitchAfterSave?: { item: MenuEntry; curPageActive: string }
}

export const navigationState = shallowReactive<NavigationState>({ navMenuList: [] })
