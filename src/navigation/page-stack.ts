import { platform } from '@/platform'

/**
 * Returns the open pages from bottom to top, without their queries: the result is logged, and queries contain residents'
 * data.
 */
export function getPageStack(): { depth: number; paths: string[] } {
  const paths = platform.navigation.pages().map(({ route }) => `/${route}`)
  return { depth: paths.length, paths }
}

/** Returns an empty text until the first page is open. */
export const getCurrentPagePath = (): string => getPageStack().paths.at(-1) ?? ''
