/**
 * Counts database changes that open pages can't notice by themselves, such as a recovery. A cached list stores this
 * number with its rows, and reloads when the number has changed.
 */
let dataVersion = 0

export const bumpDataVersion = (): number => ++dataVersion

export const getDataVersion = (): number => dataVersion
