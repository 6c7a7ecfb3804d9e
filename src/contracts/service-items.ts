/**
 * The services that a contract promises. Packages are made for classes of the population, so the classes of a resident
 * say what is offered, and what is chosen widens the classes.
 */
import { uniqueBy } from '@/common/values'
import { getServiceData } from '@/config/cache'
import type { ServiceItem, ServicePackages } from '@/config/types'
import { partten } from '@/dictionary'

export interface ServiceGroup {
  name: string
  items: readonly ServiceItem[]
}

/** A package for everybody, and the class of people without any other. */
const GENERAL = '00'

/** Codes or numbers from a list or from a text joined by commas, each once. */
export function splitFamilySigningServiceNumbers(value: unknown): string[] {
  const parts = Array.isArray(value) ? value : String(value ?? '').split(',')
  return [...new Set(parts.map((part) => String(part ?? '').trim()).filter(Boolean))]
}

const packages = (): ServicePackages[] => getServiceData().ccspList ?? []

const itemsOf = ({ hdoctorSerItemList = [] }: ServicePackages): ServiceItem[] =>
  hdoctorSerItemList.map(({ serNo, servItemName }) => ({ serNo: String(serNo ?? ''), servItemName }))

const withoutDoubles = (items: readonly ServiceItem[]): ServiceItem[] => {
  const numberOf = ({ serNo }: ServiceItem) => serNo
  return uniqueBy(items.filter(numberOf), numberOf)
}

/** The items that people of a class are offered; a package for everybody counts for nobody in particular. */
const itemsForClass = (code: string): ServiceItem[] =>
  packages().flatMap((one) => {
    const codes = splitFamilySigningServiceNumbers(one.popClass)
    return (codes.includes(GENERAL) ? code === GENERAL : codes.includes(code)) ? itemsOf(one) : []
  })

/** The classes of each package that has the item. */
const classesWith = (number: string): string[][] =>
  packages()
    .filter((one) => itemsOf(one).some(({ serNo }) => serNo === number))
    .map((one) => splitFamilySigningServiceNumbers(one.popClass))

export const getServiceNames = (): ReadonlyMap<string, string> =>
  new Map(packages().flatMap((one) => itemsOf(one).map(({ serNo, servItemName }) => [serNo, servItemName])))

/** Of the chosen items those that a package has. */
export function getSelectedServiceNames(selection: unknown): string[] {
  const names = getServiceNames()
  return splitFamilySigningServiceNumbers(selection).flatMap((number) => names.get(number) ?? [])
}

export const getPopulationClassNames = (codes: unknown): string[] =>
  splitFamilySigningServiceNumbers(codes).map((code) => partten.spopClassMap[code] ?? '')

/** All classes of both, without the general one; the first list as it is when nothing is left. */
function mergeClasses(own: unknown, others: readonly string[]): string {
  const codes = [...splitFamilySigningServiceNumbers(own), ...others].filter((code) => code !== GENERAL)
  return [...new Set(codes)].join(',') || String(own ?? '').trim()
}

export const mergeFamilySigningMemberPopClassWithProfile = (own: unknown, ofArchive: unknown): string =>
  mergeClasses(own, splitFamilySigningServiceNumbers(ofArchive))

/**
 * Packages share items, and a check-up makes nobody a diabetic: an item tells only of a class for which all its packages
 * are made, and nothing of who is offered it anyway.
 */
export function resolveFamilySigningMemberPopClassAfterServiceConfirm(
  own: unknown,
  numbers: readonly string[],
): string {
  const classes = splitFamilySigningServiceNumbers(own).filter((code) => code !== GENERAL)
  const added = numbers.map(classesWith).flatMap(([first = [], ...others]) => {
    const isOffered = [first, ...others].flat().some((code) => classes.includes(code))
    return isOffered ? [] : first.filter((code) => others.every((codes) => codes.includes(code)))
  })
  return mergeClasses(own, added)
}

/** Numbers that no package has any more are dropped, unless no package is here at all. */
export function sanitizeFamilySigningSelectedServiceNumbers(selection: unknown): string[] {
  const known = getServiceNames()
  const numbers = splitFamilySigningServiceNumbers(selection)
  return known.size ? numbers.filter((number) => known.has(number)) : numbers
}

/** What a resident is offered: first what is for everybody, then what is for each of their classes. */
export const getOfferedServiceItems = (classes: unknown): ServiceItem[] => {
  const codes = splitFamilySigningServiceNumbers(classes).filter((code) => code !== GENERAL)
  return classes ? withoutDoubles([GENERAL, ...codes].flatMap(itemsForClass)) : []
}

/** Every package by itself. */
export const getAllPackages = (): ServiceGroup[] =>
  packages()
    .map((one) => ({
      name: partten.spopClassMap[one.popClass] || one.popClassName || '服务包',
      items: itemsOf(one),
    }))
    .filter(({ items }) => items.length)

/** One group for everybody and one for each class; empty for somebody without a class. */
export function getPackagesForClasses(classes: unknown, chosen: readonly string[]): ServiceGroup[] {
  const ofChosen = chosen.flatMap(classesWith).flat()
  const codes = [...new Set([...splitFamilySigningServiceNumbers(classes), ...ofChosen])]
  if (!codes.length) return []
  return [GENERAL, ...codes.filter((code) => code !== GENERAL)]
    .map((code) => ({
      name: partten.spopClassMap[code] || (code === GENERAL ? '通用服务包' : '未知人群服务包'),
      items: withoutDoubles(itemsForClass(code)),
    }))
    .filter(({ items }) => items.length)
}

export const isWholeGroupChosen = ({ items }: ServiceGroup, chosen: readonly string[]): boolean =>
  items.length > 0 && items.every(({ serNo }) => chosen.includes(serNo))

export function toggleGroup(group: ServiceGroup, chosen: readonly string[]): string[] {
  const numbers = group.items.map(({ serNo }) => serNo)
  return isWholeGroupChosen(group, chosen)
    ? chosen.filter((number) => !numbers.includes(number))
    : [...new Set([...chosen, ...numbers])]
}
