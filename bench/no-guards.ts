/**
 * Replaces `src/guards` in the build without guards. Has the original's type, so that the compiler reports a renaming of
 * `installRuntimeGuards`.
 */
import type * as guards from '@/guards'

export const { installRuntimeGuards }: Pick<typeof guards, 'installRuntimeGuards'> = {
  installRuntimeGuards() {},
}
