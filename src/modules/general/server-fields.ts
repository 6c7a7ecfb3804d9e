/**
 * Fields that the server doesn't take yet. What is false is not on the form, so nothing is asked of it, and a visit is
 * complete without it.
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
