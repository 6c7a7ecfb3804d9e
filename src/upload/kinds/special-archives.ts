import { uploadGxyFirsVis, uploadTnbFirsVis } from '@/api/endpoints'
import { getSignBookData } from '@/config/cache'
import { buildProfileBusinessKey } from '../answers/pairing'
import type { UploadKind } from '../types'

const institution = () => getSignBookData().hosNameCode ?? ''

const specialArchive = {
  keyOf: ({ certNumId }) => buildProfileBusinessKey(certNumId),
  // An accepted archive leaves the device.
  takeOver: () => ({}),
  ifUnanswered: 'send-again',
} as const satisfies Partial<UploadKind>

export const hypertensionArchive: UploadKind = {
  ...specialArchive,
  send: uploadGxyFirsVis,
  list: 'hyptensFirsVisList',
  toItem: (archive) => ({
    ...archive,
    hyptensFirsVisDiaList: [],
    managerOrg: institution(),
    // Archives that a first visit opened name the doctor in the second place alone.
    manaDoctorId: archive.respDoc || archive.respDocId,
  }),
}

export const diabetesArchive: UploadKind = {
  ...specialArchive,
  send: uploadTnbFirsVis,
  list: 'diabatesFirsVisList',
  toItem: (archive) => ({ ...archive, orgId: institution() }),
}
