/** On entering a box whose text is seldom corrected and often replaced: the next key takes the place of it all. */
export const selectAllText = ({ target }: Event): void =>
  (target as HTMLInputElement | HTMLTextAreaElement).select()
