/**
 * Conditions on the ID number by which rows name a resident. The letter at its end may be small or capital, in the row as
 * in what is asked, and an empty number names nobody.
 */
const spellings = (number: string) => [number, `upper(${number})`, `lower(${number})`]

/** Whether a column names this resident, who is bound to the placeholder or stands in a column of another row. */
export const buildResidentCondition = (resident = '?1', column = 'certNumId'): string =>
  `(${column} != '' AND ${column} IN (${spellings(resident).join()}))`

/** Whether it names one of these, a list that is bound to the placeholder. */
export const buildResidentsCondition = (residents = '?1', column = 'certNumId'): string => {
  const all = spellings('value').map((number) => `SELECT ${number} FROM json_each(${residents})`)
  return `(${column} != '' AND ${column} IN (${all.join(' UNION ALL ')}))`
}
