/** A number is seldom corrected and often replaced: the next key takes the place of the old one. */
export const selectAll = (event: FocusEvent): void => (event.target as HTMLInputElement).select()
