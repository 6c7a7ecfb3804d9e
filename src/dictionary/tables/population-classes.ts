/** How lists name and mark the special population classes. The server replaces all but the colours. */
export const populationClasses = {
  /** Code to name. */
  spopClassMap: {} as Record<string, string>,
  /** Code to the character on the badge that a list shows beside a resident. */
  spopClassIcons: { '02': '老', '05': '高', '06': '糖', '15': '阻' } as Record<string, string>,
  /** Badge character to colour. */
  tagColor: {
    高: 'var(--tone-red)',
    老: 'var(--tone-ochre)',
    糖: 'var(--tone-blue)',
    残: 'var(--tone-plum)',
    阻: 'var(--tone-slate)',
  } as Record<string, string>,
}
