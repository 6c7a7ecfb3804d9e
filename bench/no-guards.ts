/** Replaces `src/guards` in the build without guards. */
export const installGuards = (): void => {}
