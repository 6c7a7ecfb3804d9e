/** Why a record can't be opened or saved, in words for the doctor. */
export class UserFacingError extends Error {}

/** It isn't there any more. */
export class RecordDeletedError extends UserFacingError {}
