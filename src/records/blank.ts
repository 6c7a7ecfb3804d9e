/**
 * Creates the parts of blank records. Blank records are shared, so copy them with `safeDeepClone` before changing them.
 */

/** Creates a function that returns a record with this value for each key. */
export const createRecordFactory =
  <Value>(value: Value) =>
  <Key extends string>(...keys: Key[]) =>
    Object.fromEntries(keys.map((key) => [key, value])) as Record<Key, Value>

export const createEmptyTexts = createRecordFactory('')
export const createZeroValues = createRecordFactory(0)
export const createEmptyLists = createRecordFactory<readonly unknown[]>([])

/** Keys that the server adds to every record, and the resident's name and numbers. */
export const blankCommonFields = {
  ...createEmptyTexts('createUser', 'createDept', 'createTime', 'updateUser', 'updateTime', 'status'),
  isDeleted: 0,
  ...createEmptyTexts('tenantId', 'infoNum', 'certNumId', 'residentName', 'examNum', 'visitId', 'barcodeNum'),
}
