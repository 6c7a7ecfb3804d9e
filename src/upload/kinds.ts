/** The records that the platform takes, and how each kind of them goes there and comes back. */

import { uploadGxyFollow, uploadTnbFollow } from '@/api/endpoints'
import type { StoredRecord } from '@/records/stored'
import { type HouseholdAnswer, keepHouseholds } from './households'
import { buildFollowUpBusinessKey, buildProfileBusinessKey } from './pairing'

export interface RecordKind {
  table: 'profile' | 'followUp' | 'commonFollowUp'
  /** Tells a record from the others that are sent with it. */
  keyOf: (record: StoredRecord) => string | undefined
  /** What the platform gives a record; it goes into the stored form. */
  serverFields: readonly string[]
  /** Those that have a column of their own, besides the identifier. */
  columns?: readonly string[]
  /** What else the answers bring. */
  keepMore?: (answers: readonly HouseholdAnswer[]) => Promise<void>
}

/** A kind that lists can upload. */
export interface SendableKind extends RecordKind {
  send: typeof uploadGxyFollow
  /** The name under which the platform expects the records. */
  list: string
  /** The name under which it shows a resident's latest record of the kind. */
  latest: string
}

const visit = {
  table: 'followUp',
  keyOf: (record: StoredRecord) => buildFollowUpBusinessKey(record.certNumId, record.followupDate),
} as const

const visitFields = ['id', 'versionNo', 'examNum', 'visitId', 'addFollowUpTimes', 'followupType']

export const kinds = {
  profile: {
    table: 'profile',
    keyOf: ({ certNumId }) => buildProfileBusinessKey(certNumId),
    serverFields: ['id', 'versionNo', 'infoNum'],
    columns: ['infoNum'],
    keepMore: keepHouseholds,
  },
  gxy: {
    ...visit,
    send: uploadGxyFollow,
    list: 'followUpList',
    latest: 'hyptensFollowUpVO',
    serverFields: [...visitFields, 'hyptensFollowUpCurdrugstatList'],
  },
  tnb: {
    ...visit,
    send: uploadTnbFollow,
    list: 'followUpList',
    latest: 'diabatesFollowUpVO',
    serverFields: [...visitFields, 'diabatesFollowUpCurdrugstatList'],
  },
  common: {
    ...visit,
    table: 'commonFollowUp',
    serverFields: ['id', 'versionNo', 'visitId', 'followupType'],
  },
  copd: { ...visit, serverFields: [...visitFields, 'copdFollowUpCurdrugstatList'] },
  copdActive: { ...visit, serverFields: ['id', 'visitId', 'copdDrugList'] },
} satisfies Record<string, RecordKind | SendableKind>

type Kinds = typeof kinds

export type UploadKind = {
  [Name in keyof Kinds]: Kinds[Name] extends SendableKind ? Name : never
}[keyof Kinds]
