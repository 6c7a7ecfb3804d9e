import { platform } from '@/platform'

/** Which pages are open, bottom first. What they show is nobody's business here. */
export function getPageStack(): { depth: number; paths: string[] } {
  const paths = platform.navigation.pages().map(({ route }) => `/${route}`)
  return { depth: paths.length, paths }
}

/** Empty before the first page is open. */
export const getCurrentPagePath = (): string => getPageStack().paths.at(-1) ?? ''
