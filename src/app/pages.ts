/** Every page that can be opened. Titles, flags and modules are read from here by header, router and store. */
import { MISSING, type PageEntry } from '@/navigation/registry'

export const pages: PageEntry[] = [
  { path: MISSING, title: 'Not Found', load: () => import('./MissingPage.vue') },
]
