/** Takes the place of `src/guards` in the build that shows what they cost. */
export const installGuards = (): void => {}
