/** Its message tells the doctor why a record can't be opened or saved. */
export class UserFacingError extends Error {}

export class RecordDeletedError extends UserFacingError {}
