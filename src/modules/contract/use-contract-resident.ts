/**
 * Whose contract the form holds. What an archive or an earlier contract has told of one resident never stays for
 * another, whether that one is chosen or typed.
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
import { chooseOfferedItems } from './form'
import { getContractResidentFields } from './open'

const DETAILS = {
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

const NOBODY = { residentName: '', certNumId: '', residentType: '' }

/** What the page knows of the contract besides: the services that were chosen on it, and whether it is like the last one. */
const BESIDE = { servicesBefore: '', classesOfServices: '', fromHistory: false }

const pick = (source: FormRecord, keys: object): FormRecord =>
  Object.fromEntries(Object.keys(keys).map((key) => [key, source[key]]))

export function useContractResident(form: () => Form) {
  /** Whose details the form holds; nobody's while everything was typed. */
  let known = NOBODY
  /** By ID number what it held of others, of whom one may have been left by mistake. */
  const left = new Map<string, { known: typeof NOBODY; record: FormRecord; state: FormRecord }>()

  /** Once a contract or a resident is in the form. */
  function remember({ residentName, certNumId, residentType } = form().record): void {
    known = {
      residentName: toText(residentName),
      certNumId: toText(certNumId),
      residentType: toText(residentType),
    }
  }

  /** Nothing is forgotten that the doctor has typed for a resident whom nobody knows. */
  function forget(alongWith = {}): void {
    if (known.certNumId) {
      const { record, state } = form()
      const details = pick(record, { ...DETAILS, partybName: '' })
      left.set(normalizeIdNumber(known.certNumId), { known, record: details, state: pick(state, BESIDE) })
      form().fill({ ...DETAILS, ...alongWith })
      Object.assign(state, BESIDE)
    }
    known = NOBODY
  }

  /** Answers whether the form has held this resident's contract before. */
  function comeBack(certNumId: string): boolean {
    const { record, state } = form()
    const former = left.get(normalizeIdNumber(certNumId))
    if (!former || former.known.residentName !== record.residentName) return false
    form().fill(former.record)
    Object.assign(state, former.state)
    known = former.known
    return true
  }

  return {
    remember,

    /** Services for another class of people make the resident one of them, until others are chosen instead. */
    classesWith(services: readonly string[]): string {
      const classes = resolveFamilySigningMemberPopClassAfterServiceConfirm(known.residentType, services)
      const { state } = form()
      state.classesOfServices = [state.classesOfServices, classes].join()
      return classes
    },

    /** What was chosen by mistake and is unticked again leaves no class. A service that was there before adds none. */
    tickedServices(): void {
      const { record, state, fill } = form()
      const own = known.residentType
      const classes = resolveFamilySigningMemberPopClassAfterServiceConfirm(
        own,
        toCodes(record.serverPackage),
      )
      const isAdded = (code: string) =>
        toCodes(state.classesOfServices).includes(code) && !toCodes(own).includes(code)
      const added = toCodes(classes).filter(isAdded).join()
      fill({ residentType: added ? mergeFamilySigningMemberPopClassWithProfile(own, added) : own })
    },

    chosen(resident: Resident): void {
      const isOther = !isSameIdNumber(known.certNumId, resident.certNumId)
      if (isOther) forget()
      const { residentType, ...fields } = getContractResidentFields(resident)
      if (!fields.birthday) $toast('身份证校验不通过，请检查身份证')
      form().fill(fields)
      // Whoever is chosen again keeps the services that were, and the classes that these have added.
      if (!isOther && residentType === known.residentType) return
      form().fill({ residentType })
      if (isOther && comeBack(resident.certNumId)) return
      chooseOfferedItems(form())
      remember()
    },

    typedName(name: string): void {
      if (name.trim() === known.residentName) return
      // Another number was typed since then, for the new resident.
      const isTheirs = isSameIdNumber(known.certNumId, toText(form().record.certNumId))
      forget({ ...(isTheirs && { certNumId: '' }), partybName: '' })
      // A letter that was typed and deleted again.
      const [former, namesake] = [...left.values()].filter(({ known }) => known.residentName === name.trim())
      if (!former || namesake || form().record.certNumId) return
      form().fill({ certNumId: former.known.certNumId })
      comeBack(former.known.certNumId)
    },

    typedNumber(certNumId: string): void {
      if (isSameIdNumber(known.certNumId, certNumId)) return
      forget()
      comeBack(certNumId)
    },
  }
}
