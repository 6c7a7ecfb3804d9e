/*
 * Converts contracts for the upload and reads the answers: toItem builds what is sent, readResult
 * reshapes a result, and takeOver picks the server's values to keep.
 */
import { uploadAppUploadPerform } from '@/api/endpoints'
import { getLoginInfo } from '@/config/cache'
import { getResidentKey, pickUsableValues } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

/**
 * Uploads personal contracts. The results keep the order of the contracts, which identifies them if a result lacks the
 * resident.
 */
export const contractUpload: UploadKind = {
  send: uploadAppUploadPerform,
  list: 'perContractFormList',
  toItem(form, row) {
    const { residentName, certNumId, divisionId, signaTime, validTermYear, uploadStatus, reason } = row
    // The row's columns follow the form and so replace its values: the dates are sent as the
    // stored times, not as the form's texts.
    return {
      ...form,
      residentName,
      certNumId,
      divisionId,
      signaTime,
      validTermYear,
      uploadStatus,
      reason,
      id: form.id ?? '',
      contractDocId: form.contractDocId || row.contractDocId || '',
      accountDoctor: getLoginInfo().account,
    }
  },
  fields: ['signaTime', 'validTermYear', 'contractDocId', 'residentType', 'serverPackage', 'signingTeamNo'],
  keyOf: getResidentKey,
  keepsOrder: true,
  // `msg` wins over `failMsg`. A result with `success: false` gets code '1', even if it came with
  // another code.
  readResult: ({ msg, failMsg, ...result }) => ({
    ...result,
    failMsg: msg || failMsg,
    ...(result.success === false && { code: '1' }),
  }),
  // A refused contract takes over nothing, so it gets no number and can still be edited.
  takeOver: (server, _sent, isRefused) =>
    isRefused ? {} : pickUsableValues(server, ['id', 'no', 'contractorId']),
}
