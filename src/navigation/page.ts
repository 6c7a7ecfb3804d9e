import { type InjectionKey, inject } from 'vue'
import { type OpenPage, type PageHooks, platform } from '@/platform'
import type { StackedPage } from '@/platform/browser/navigation'

export const stackedPageKey: InjectionKey<StackedPage> = Symbol('page')

/** Registers the hooks of a page's component, and returns how the page was opened. */
export function usePage(hooks: PageHooks = {}): OpenPage {
  const page = inject(stackedPageKey)
  if (!page) throw new Error('usePage works only inside a page of the stack')
  page.hooks.push(hooks)
  return { key: page.key, route: page.route, query: page.query }
}

/** Returns whether the doctor sees the page. Pages below the top one stay alive and still receive events. */
export const isTopPage = ({ key }: Pick<OpenPage, 'key'>): boolean =>
  platform.navigation.pages().at(-1)?.key === key
