/**
 * Names, badges and badge colours of the population classes. The server's dictionary replaces the names, and all badges
 * except those of chronic diseases.
 */
export const populationClasses = {
  /** Names by code. */
  spopClassMap: {} as Record<string, string>,
  /** Characters on the badges in lists, by code. */
  spopClassIcons: { '02': '老', '05': '高', '06': '糖', '15': '阻' } as Record<string, string>,
  /** Badge colours by character. */
  tagColor: {
    高: 'var(--tone-red)',
    老: 'var(--tone-blue)',
    糖: 'var(--tone-teal)',
    残: 'var(--tone-ochre)',
    阻: 'var(--tone-orange)',
  } as Record<string, string>,
}
