/**
 * Tracks to which resident the contract's values belong. When the doctor selects or types another resident, values from
 * the former one's archive or earlier contract are removed.
 */
import { isSameIdNumber, normalizeIdNumber } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { toText } from '@/common/values'
import {
  mergeFamilySigningMemberPopClassWithProfile,
  resolveFamilySigningMemberPopClassAfterServiceConfirm,
} from '@/contracts/service-items'
import { toCodes } from '@/forms/conditions'
import type { Form, FormRecord } from '@/forms/types'
import { createEmptyTexts } from '@/records/blank'
import type { Resident } from '@/widgets/residents'
import { selectOfferedServices } from './form'
import { getContractResidentFields } from './open'

const BLANK_RESIDENT_DETAILS = {
  ...createEmptyTexts(
    'birthday',
    'sex',
    'phone',
    'mobilePhone',
    'contract',
    'infoNum',
    'empiId',
    'contractorId',
  ),
  ...createEmptyTexts('divisionId', 'residentType', 'serverPackage'),
}

const NO_RESIDENT = { residentName: '', certNumId: '', residentType: '' }

/** Values of `form.state` that belong to the resident as well. */
const BLANK_RESIDENT_STATE = { servicesBefore: '', classesOfServices: '', fromHistory: false }

const pickKeysOf = (source: FormRecord, template: object): FormRecord =>
  Object.fromEntries(Object.keys(template).map((key) => [key, source[key]]))

export function useContractResident(getForm: () => Form) {
  /** The resident to whom the values in the form belong. Empty if the doctor has typed all of them. */
  let currentResident = NO_RESIDENT
  /** The values of former residents by ID number, in case the doctor returns to one after a mistake. */
  const formerEntries = new Map<
    string,
    { resident: typeof NO_RESIDENT; record: FormRecord; state: FormRecord }
  >()

  /** Call this after filling the form with a contract or a resident. */
  function setCurrentResident({ residentName, certNumId, residentType } = getForm().record): void {
    currentResident = {
      residentName: toText(residentName),
      certNumId: toText(certNumId),
      residentType: toText(residentType),
    }
  }

  /**
   * Stores the resident's values in `formerEntries` and clears them. Values that the doctor has typed for a new resident
   * stay.
   */
  function clearResident(moreBlankValues = {}): void {
    if (currentResident.certNumId) {
      const { record, state } = getForm()
      const residentDetails = pickKeysOf(record, { ...BLANK_RESIDENT_DETAILS, partybName: '' })
      formerEntries.set(normalizeIdNumber(currentResident.certNumId), {
        resident: currentResident,
        record: residentDetails,
        state: pickKeysOf(state, BLANK_RESIDENT_STATE),
      })
      getForm().fill({ ...BLANK_RESIDENT_DETAILS, ...moreBlankValues })
      Object.assign(state, BLANK_RESIDENT_STATE)
    }
    currentResident = NO_RESIDENT
  }

  /** Restores the values that the form had for this resident before. Returns false if there are none. */
  function restoreResident(certNumId: string): boolean {
    const { record, state } = getForm()
    const formerEntry = formerEntries.get(normalizeIdNumber(certNumId))
    if (!formerEntry || formerEntry.resident.residentName !== record.residentName) return false
    getForm().fill(formerEntry.record)
    Object.assign(state, formerEntry.state)
    currentResident = formerEntry.resident
    return true
  }

  return {
    setCurrentResident,

    /**
     * Returns the resident's classes, and those for which the selected services are intended. Stores them, so that
     * `onServicesChanged` can remove them again.
     */
    addServiceClasses(services: readonly string[]): string {
      const classes = resolveFamilySigningMemberPopClassAfterServiceConfirm(
        currentResident.residentType,
        services,
      )
      const { state } = getForm()
      state.classesOfServices = [state.classesOfServices, classes].join()
      return classes
    },

    /** Updates the classes. One that `addServiceClasses` has added stays only while its service is selected. */
    onServicesChanged(): void {
      const { record, state, fill } = getForm()
      const residentClasses = currentResident.residentType
      const classesAfterSelection = resolveFamilySigningMemberPopClassAfterServiceConfirm(
        residentClasses,
        toCodes(record.serverPackage),
      )
      const isAddedByService = (code: string) =>
        toCodes(state.classesOfServices).includes(code) && !toCodes(residentClasses).includes(code)
      const addedClasses = toCodes(classesAfterSelection).filter(isAddedByService).join()
      fill({
        residentType: addedClasses
          ? mergeFamilySigningMemberPopClassWithProfile(residentClasses, addedClasses)
          : residentClasses,
      })
    },

    onResidentSelected(resident: Resident): void {
      const isOtherResident = !isSameIdNumber(currentResident.certNumId, resident.certNumId)
      if (isOtherResident) clearResident()
      const { residentType, ...fields } = getContractResidentFields(resident)
      if (!fields.birthday) $toast('身份证校验不通过，请检查身份证')
      getForm().fill(fields)
      // If the same resident is selected again, the services and their classes stay.
      if (!isOtherResident && residentType === currentResident.residentType) return
      getForm().fill({ residentType })
      if (isOtherResident && restoreResident(resident.certNumId)) return
      selectOfferedServices(getForm())
      setCurrentResident()
    },

    onNameTyped(name: string): void {
      if (name.trim() === currentResident.residentName) return
      // Clears the ID number only if it is that of the former resident. The doctor may already have typed the new
      // resident's.
      const isFormerIdNumber = isSameIdNumber(currentResident.certNumId, toText(getForm().record.certNumId))
      clearResident({ ...(isFormerIdNumber && { certNumId: '' }), partybName: '' })
      // If the doctor has typed a former resident's name again, such as after a typo, restores that resident's values.
      const [formerEntry, otherNamesake] = [...formerEntries.values()].filter(
        ({ resident }) => resident.residentName === name.trim(),
      )
      if (!formerEntry || otherNamesake || getForm().record.certNumId) return
      getForm().fill({ certNumId: formerEntry.resident.certNumId })
      restoreResident(formerEntry.resident.certNumId)
    },

    onNumberTyped(certNumId: string): void {
      if (isSameIdNumber(currentResident.certNumId, certNumId)) return
      clearResident()
      restoreResident(certNumId)
    },
  }
}
