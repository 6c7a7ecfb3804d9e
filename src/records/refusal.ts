/** Why a record can't be opened or saved, in words for the doctor. */
export class Refusal extends Error {}

/** It isn't there any more. */
export class Gone extends Refusal {}
