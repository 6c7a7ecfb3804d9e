/**
 * Whether the server supports these fields. Unsupported ones are hidden, and don't count towards a visit's completeness.
 */
export const BACKEND_SUPPORT = {
  followupMeth: false,
  visitEffect: false,
  flupDoc: false,
  followPhoto: false,
  dailySmokNum: false,
  drinkDaily: false,
  mentalState: false,
  obeyDoctor: false,
}
