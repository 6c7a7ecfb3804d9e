/**
 * The services of a contract. They come in packages for population classes: a resident's classes decide which services
 * are offered, and selected services can add classes.
 */
import { uniqueBy } from '@/common/values'
import { getServiceData } from '@/config/cache'
import type { ServiceItem, ServicePackage } from '@/config/types'
import { partten } from '@/dictionary'

export interface ServiceGroup {
  name: string
  items: readonly ServiceItem[]
}

/** The class of packages for everybody, and of residents without any other class. */
const GENERAL_CLASS_CODE = '00'

/** Splits a list or a comma-separated text into unique service numbers or class codes. */
export function splitFamilySigningServiceNumbers(value: unknown): string[] {
  const parts = Array.isArray(value) ? value : String(value ?? '').split(',')
  return [...new Set(parts.map((part) => String(part ?? '').trim()).filter(Boolean))]
}

const getServicePackages = (): ServicePackage[] => getServiceData().ccspList ?? []

const getPackageItems = ({ hdoctorSerItemList = [] }: ServicePackage): ServiceItem[] =>
  hdoctorSerItemList.map(({ serNo, servItemName }) => ({ serNo: String(serNo ?? ''), servItemName }))

const omitDuplicateServices = (items: readonly ServiceItem[]): ServiceItem[] => {
  const getServiceNumber = ({ serNo }: ServiceItem) => serNo
  return uniqueBy(items.filter(getServiceNumber), getServiceNumber)
}

/** A package for everybody belongs to the general class only, whatever other classes it lists. */
const getServicesForClass = (code: string): ServiceItem[] =>
  getServicePackages().flatMap((one) => {
    const codes = splitFamilySigningServiceNumbers(one.popClass)
    return (codes.includes(GENERAL_CLASS_CODE) ? code === GENERAL_CLASS_CODE : codes.includes(code))
      ? getPackageItems(one)
      : []
  })

/** Returns a list of classes for each package that contains the service. */
const getPackageClassesForService = (number: string): string[][] =>
  getServicePackages()
    .filter((one) => getPackageItems(one).some(({ serNo }) => serNo === number))
    .map((one) => splitFamilySigningServiceNumbers(one.popClass))

export const getServiceNames = (): ReadonlyMap<string, string> =>
  new Map(
    getServicePackages().flatMap((one) =>
      getPackageItems(one).map(({ serNo, servItemName }) => [serNo, servItemName]),
    ),
  )

/** Leaves out services that no package contains any more. */
export function getSelectedServiceNames(selection: unknown): string[] {
  const names = getServiceNames()
  return splitFamilySigningServiceNumbers(selection).flatMap((number) => names.get(number) ?? [])
}

export const getPopulationClassNames = (codes: unknown): string[] =>
  splitFamilySigningServiceNumbers(codes).map((code) => partten.spopClassMap[code] ?? '')

/** Combines the codes, without the general class. If none remains, returns `currentClasses` unchanged. */
function mergeClasses(currentClasses: unknown, addedCodes: readonly string[]): string {
  const codes = [...splitFamilySigningServiceNumbers(currentClasses), ...addedCodes].filter(
    (code) => code !== GENERAL_CLASS_CODE,
  )
  return [...new Set(codes)].join(',') || String(currentClasses ?? '').trim()
}

export const mergeFamilySigningMemberPopClassWithProfile = (
  memberClasses: unknown,
  archiveClasses: unknown,
): string => mergeClasses(memberClasses, splitFamilySigningServiceNumbers(archiveClasses))

/**
 * Adds the classes that the selected services imply. Packages share services, so a service implies only the classes that
 * all its packages have in common. It implies none if the resident's classes already include it.
 */
export function resolveFamilySigningMemberPopClassAfterServiceConfirm(
  currentClasses: unknown,
  numbers: readonly string[],
): string {
  const classes = splitFamilySigningServiceNumbers(currentClasses).filter(
    (code) => code !== GENERAL_CLASS_CODE,
  )
  const addedCodes = numbers.map(getPackageClassesForService).flatMap(([first = [], ...others]) => {
    const isServiceAlreadyIncluded = [first, ...others].flat().some((code) => classes.includes(code))
    return isServiceAlreadyIncluded
      ? []
      : first.filter((code) => others.every((codes) => codes.includes(code)))
  })
  return mergeClasses(currentClasses, addedCodes)
}

/** Removes services that no package contains any more, unless the device has no packages at all. */
export function sanitizeFamilySigningSelectedServiceNumbers(selection: unknown): string[] {
  const serviceNames = getServiceNames()
  const numbers = splitFamilySigningServiceNumbers(selection)
  return serviceNames.size ? numbers.filter((number) => serviceNames.has(number)) : numbers
}

/** Returns the services of the general class first, then those of the resident's other classes. */
export const getOfferedServiceItems = (classes: unknown): ServiceItem[] => {
  const codes = splitFamilySigningServiceNumbers(classes).filter((code) => code !== GENERAL_CLASS_CODE)
  return classes ? omitDuplicateServices([GENERAL_CLASS_CODE, ...codes].flatMap(getServicesForClass)) : []
}

export const groupServicesByPackage = (): ServiceGroup[] =>
  getServicePackages()
    .map((one) => ({
      name: partten.spopClassMap[one.popClass] || one.popClassName || '服务包',
      items: getPackageItems(one),
    }))
    .filter(({ items }) => items.length)

/** Returns one group for everybody and one for each class, or no group if the resident has no class. */
export function groupServicesByClass(classes: unknown, selectedNumbers: readonly string[]): ServiceGroup[] {
  const classesOfSelectedServices = selectedNumbers
    .flatMap(getPackageClassesForService)
    .flat()
    .filter((code) => code !== GENERAL_CLASS_CODE)
  const codes = [...new Set([...splitFamilySigningServiceNumbers(classes), ...classesOfSelectedServices])]
  if (!codes.length) return []
  return [GENERAL_CLASS_CODE, ...codes.filter((code) => code !== GENERAL_CLASS_CODE)]
    .map((code) => ({
      name: partten.spopClassMap[code] || (code === GENERAL_CLASS_CODE ? '通用服务包' : '未知人群服务包'),
      items: omitDuplicateServices(getServicesForClass(code)),
    }))
    .filter(({ items }) => items.length)
}

export const isWholeGroupSelected = ({ items }: ServiceGroup, selectedNumbers: readonly string[]): boolean =>
  items.length > 0 && items.every(({ serNo }) => selectedNumbers.includes(serNo))

export function toggleGroup(group: ServiceGroup, selectedNumbers: readonly string[]): string[] {
  const numbersInGroup = group.items.map(({ serNo }) => serNo)
  return isWholeGroupSelected(group, selectedNumbers)
    ? selectedNumbers.filter((number) => !numbersInGroup.includes(number))
    : [...new Set([...selectedNumbers, ...numbersInGroup])]
}
