/** Why a visit can't be opened or saved, in words for the doctor. */
export class VisitRefusal extends Error {}
