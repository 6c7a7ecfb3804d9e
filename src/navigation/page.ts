import { type InjectionKey, inject } from 'vue'
import { type OpenPage, type PageHooks, platform } from '@/platform'
import type { StackedPage } from '@/platform/browser/navigation'

export const stackedPageKey: InjectionKey<StackedPage> = Symbol('page')

/** For a page's own component: what it was opened with, and its hooks on the page stack. */
export function usePage(hooks: PageHooks = {}): OpenPage {
  const page = inject(stackedPageKey)
  if (!page) throw new Error('usePage works only inside a page of the stack')
  page.hooks.push(hooks)
  return { key: page.key, route: page.route, query: page.query }
}

/** Whether the doctor looks at the page: those below stay open, and keep listening. */
export const isTopPage = ({ key }: Pick<OpenPage, 'key'>): boolean =>
  platform.navigation.pages().at(-1)?.key === key
