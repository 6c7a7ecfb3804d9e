/** Focus handler for inputs whose text is usually replaced, not corrected. */
export const selectAllText = ({ target }: Event): void =>
  (target as HTMLInputElement | HTMLTextAreaElement).select()
