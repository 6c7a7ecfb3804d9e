/** An error with a message for the doctor, such as why a record can't be opened or saved. */
export class UserFacingError extends Error {}

export class RecordDeletedError extends UserFacingError {}
