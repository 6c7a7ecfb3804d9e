/** Replaces `src/guards` in the build without guards. The type makes the compiler report a renamed function. */
import type * as guards from '@/guards'

export const { installRuntimeGuards }: Pick<typeof guards, 'installRuntimeGuards'> = {
  installRuntimeGuards() {},
}
