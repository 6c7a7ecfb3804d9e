/*
 * Checks which services a resident is offered, how selecting them changes the resident's classes,
 * and how teams and doctors are looked up. All of it depends on the cached `serviceData` and
 * `doctorList`, so the tests store small lists there first and then call the functions. Several
 * tests replace these lists midway to show what happens when the device has none.
 */
import { beforeEach, expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { partten } from '@/dictionary'
import { installTestPlatform } from '@/platform/testing'
import {
  getOfferedServiceItems,
  groupServicesByClass,
  isWholeGroupSelected,
  resolveFamilySigningMemberPopClassAfterServiceConfirm,
  sanitizeFamilySigningSelectedServiceNumbers,
  toggleGroup,
} from './service-items'
import { getContractDoctors, getDoctorsOfTeam, isDoctorGone, isTeamGone } from './teams'

const createPackage = (popClass: string, ...numbers: string[]) => ({
  popClass,
  popClassName: '',
  hdoctorSerItemList: numbers.map((serNo) => ({ serNo, servItemName: `服务${serNo}` })),
})
/**
 * Service 3 is in two packages, two packages have more than one class, and the last has no
 * services. Class 00 is the general one.
 */
const packages = [
  createPackage('00,05', '1', '2'),
  createPackage('05', '3'),
  createPackage('06,05', '3', '4'),
  createPackage('15'),
]

beforeEach(() => {
  installTestPlatform()
  partten.spopClassMap = { '05': '高血压' }
  setCachedConfig('serviceData', { ccspList: packages })
  // The reader outlives a test, so without this the doctors of an earlier test would stay cached.
  setCachedConfig('doctorList', [])
})

const joinNumbers = (items: readonly { serNo: string }[]) => items.map(({ serNo }) => serNo).join()

// Class 06 gets 1 and 2 from the general package and 3 and 4 from "06,05". Class 15 is left with
// the general services, as its own package is empty. Without a class, not even those are offered.
it.each([
  ['05,06', '1,2,3,4'],
  ['06', '1,2,3,4'],
  ['15', '1,2'],
  ['', ''],
])('offers residents of the classes "%s" the services %s', (classes, items) => {
  expect(joinNumbers(getOfferedServiceItems(classes))).toBe(items)
})

it('adds the classes of selected services to the resident’s classes, but not the general class', () => {
  // Service 4 is only in the package "06,05", so both classes are added, and they replace 00. In
  // the last case, service 1 is in "00,05", and only 05 is added to 15.
  expect(resolveFamilySigningMemberPopClassAfterServiceConfirm('00', ['4'])).toBe('06,05')
  expect(resolveFamilySigningMemberPopClassAfterServiceConfirm('00', [])).toBe('00')
  expect(resolveFamilySigningMemberPopClassAfterServiceConfirm('15', ['1'])).toBe('15,05')
})

it('adds no class for a service that belongs to packages of several classes', () => {
  const packagesWithSharedItems = [
    createPackage('02', '7', '8'),
    createPackage('05', '5', '7'),
    createPackage('06', '6', '7', '1'),
  ]
  setCachedConfig('serviceData', { ccspList: [createPackage('00', '1'), ...packagesWithSharedItems] })
  const getClassesAfterConfirm = resolveFamilySigningMemberPopClassAfterServiceConfirm
  // Service 1 is in the packages of 00 and 06, and 7 in those of 02, 05 and 06, so neither shows
  // which class is meant. Service 8 is only in 02, which the resident has already. In the next
  // case, 5 is only in 05 and therefore adds it.
  expect(getClassesAfterConfirm('02', ['1', '7', '8'])).toBe('02')
  expect(getClassesAfterConfirm('02', ['7', '5'])).toBe('02,05')
  expect(getClassesAfterConfirm('00', ['7', '5'])).toBe('05')
  expect(getClassesAfterConfirm('00', ['7'])).toBe('00')
})

it('groups the packages by class, and selects a whole group at once', () => {
  const groups = groupServicesByClass('05', [])
  expect(groups.map(({ name, items }) => [name, joinNumbers(items)])).toEqual([
    ['通用服务包', '1,2'],
    ['高血压', '3,4'],
  ])
  expect(groupServicesByClass('', [])).toEqual([])
  const [, hypertension] = groups
  // Only 3 is selected from the group, so 4 is added at the end. Toggling the complete group
  // removes both, while 9, which isn't part of it, stays each time.
  const selectedNumbers = toggleGroup(hypertension!, ['3', '9'])
  expect(selectedNumbers).toEqual(['3', '9', '4'])
  expect(isWholeGroupSelected(hypertension!, selectedNumbers)).toBe(true)
  expect(toggleGroup(hypertension!, selectedNumbers)).toEqual(['9'])
})

it('returns no groups for a resident without a class who has only general services', () => {
  setCachedConfig('serviceData', { ccspList: [createPackage('00', '1'), createPackage('02', '7')] })
  expect(groupServicesByClass('', ['1'])).toEqual([])
})

it('removes services that no longer exist, but none if the device has no list of service packages', () => {
  // Accepts a comma-separated text as well as an array. Spaces, empty parts and the second 3 are
  // dropped, and so is 9, which is in no package.
  expect(sanitizeFamilySigningSelectedServiceNumbers('3, 9,,3,1')).toEqual(['3', '1'])
  setCachedConfig('serviceData', {})
  // With no packages to compare with, 9 is kept, but the text and the number still become one
  // entry.
  expect(sanitizeFamilySigningSelectedServiceNumbers(['9', 9])).toEqual(['9'])
})

it('lists each doctor once, and filters them by team', () => {
  const doctor = (doctorCode: string) => ({ doctorCode, doctorName: `医生${doctorCode}` })
  setCachedConfig('serviceData', {
    doctorTeamList: [
      { teamNo: 'A', teamName: '一队', hds: [doctor('7'), doctor('9')] },
      { teamNo: 'B', teamName: '二队', hds: [doctor('9'), doctor('12')] },
      { teamNo: 'C', teamName: '三队', hds: [] },
    ],
  })
  setCachedConfig('doctorList', [
    { doctorNo: '12', name: '医生12' },
    { doctorNo: '30', name: '医生30' },
  ])
  const doctors = getContractDoctors()
  expect(doctors.map(({ key, teamName }) => key + teamName)).toEqual(['7一队', '9一队', '12二队', '30未分组'])
  // Doctor 9 is in both teams but is listed under the first one, so team B has only 12 left. Team
  // C has no doctors, and all four are returned instead.
  expect(getDoctorsOfTeam(doctors, 'B').map(({ key }) => key)).toEqual(['12'])
  expect(getDoctorsOfTeam(doctors, 'C')).toHaveLength(4)
})

it('treats a team as gone only if the device has a list of teams', () => {
  expect(isTeamGone('T2')).toBe(false)
  setCachedConfig('serviceData', { doctorTeamList: [{ teamNo: 'T1', teamName: '一队' }] })
  expect(['T1', 'T2', ''].map(isTeamGone)).toEqual([false, true, false])
})

it('treats a doctor as gone only if neither the teams nor the list of doctors contain the doctor’s number', () => {
  expect(isDoctorGone('7')).toBe(false)
  const hds = [{ doctorCode: '7', doctorName: '周明慧', doctorNo: 'D7' }]
  setCachedConfig('serviceData', { doctorTeamList: [{ teamNo: 'T1', teamName: '一队', hds }] })
  setCachedConfig('doctorList', [{ doctorNo: 'D8', name: '李国栋' }])
  // The number 7 matches the text "7" in `doctorCode`, D7 matches the same doctor's `doctorNo`,
  // and D8 is found only in the list of doctors. An empty number never counts as gone.
  expect([7, 'D7', 'D8', 'D9', ''].map(isDoctorGone)).toEqual([false, false, false, true, false])
})
