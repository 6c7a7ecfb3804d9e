/**
 * Whose contract the form holds. What an archive or an earlier contract has told of one resident never stays for
 * another, whether that one is chosen or typed.
 */
import { isSameIdNumber } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import type { Form } from '@/forms/types'
import { texts } from '@/records/blank'
import type { Resident } from '@/widgets/residents'
import { chooseOfferedItems } from './form'
import { residentFields } from './open'

const DETAILS = {
  ...texts('birthday', 'sex', 'phone', 'mobilePhone', 'contract', 'infoNum', 'empiId', 'contractorId'),
  ...texts('divisionId', 'residentType', 'serverPackage'),
}

const NOBODY = { residentName: '', certNumId: '', residentType: '' }

/** `forgotten` hears that the form no longer holds what was known of its resident. */
export function useContractResident(form: () => Form, forgotten = () => {}) {
  /** Whose details the form holds; nobody's while everything was typed. */
  let known = NOBODY

  /** Once a contract or a resident is in the form. */
  function remember(): void {
    const { residentName, certNumId, residentType } = form().record
    known = {
      residentName: text(residentName),
      certNumId: text(certNumId),
      residentType: text(residentType),
    }
  }

  /** Nothing is forgotten that the doctor has typed for a resident whom nobody knows. */
  function forget(alongWith = {}): void {
    if (known.certNumId) {
      form().fill({ ...DETAILS, ...alongWith })
      form().state.servicesBefore = ''
      forgotten()
    }
    known = NOBODY
  }

  return {
    remember,

    /** Without those that chosen services have added. */
    ownClasses: () => known.residentType,

    chosen(resident: Resident): void {
      const before = form().record.residentType
      const isOther = !isSameIdNumber(known.certNumId, resident.certNumId)
      if (isOther) forget()
      const fields = residentFields(resident)
      if (!fields.birthday) $toast('身份证校验不通过，请检查身份证')
      form().fill(fields)
      if (isOther || fields.residentType !== before) chooseOfferedItems(form())
      remember()
    },

    typedName(name: string): void {
      if (name.trim() === known.residentName) return
      // Another number was typed since then, for the new resident.
      const isTheirs = isSameIdNumber(known.certNumId, text(form().record.certNumId))
      forget({ ...(isTheirs && { certNumId: '' }), partybName: '' })
    },

    typedNumber(certNumId: string): void {
      if (!isSameIdNumber(known.certNumId, certNumId.trim())) forget()
    },
  }
}
