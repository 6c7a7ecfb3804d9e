import dayjs from 'dayjs'
import { type Address, createAddress, villages } from './places'
import { createRandom, type SeededRandom } from './random'
import { type Doctor, getVillageDoctor } from './staff'

export type Sex = '1' | '2'
export type Disease = 'hypertension' | 'diabetes' | 'copd'

export interface Resident {
  residentName: string
  certNumId: string
  sex: Sex
  birthDate: string
  /** Age on `CENSUS_DAY`. */
  age: number
  /** Code of the relationship to the head of the household. "02" is the head. */
  relationship: string
  phone: string
  height: number
  weight: number
  /** The day of diagnosis for each disease. */
  diseases: Partial<Record<Disease, string>>
  address: Address
  doctor: Doctor
}

export interface Household {
  houseNum: string
  members: [Resident, ...Resident[]]
}

/** Ages refer to this day, so that ID numbers are the same at every start. */
const CENSUS_DAY = dayjs('2026-01-01')

const SURNAMES = [
  ...'王李张刘陈杨黄赵周吴徐孙马朱胡郭何林罗高郑梁谢宋唐许邓冯韩曹曾彭萧蔡潘田董袁于余叶蒋杜苏魏程吕丁沈任姚卢',
]
const splitNames = (text: string) => text.split(' ')
/** Given names by sex, for those born before 1965, before 1995, and later. */
const GIVEN_NAMES: Record<Sex, [string[], string[], string[]]> = {
  1: [
    splitNames('建国 国强 德明 福生 志成 长贵 玉林 金水 文才 树根 正华 永祥 万年 光明'),
    splitNames('伟 勇 军 磊 强 志刚 海涛 晓东 建平 俊杰 明亮 春雷 立新 小龙'),
    splitNames('浩然 子轩 宇航 梓豪 一鸣 俊熙 天佑 思远 嘉乐 博文'),
  ],
  2: [
    splitNames('秀英 桂兰 玉珍 淑芬 凤英 春梅 金花 翠莲 月娥 素珍 菊香 冬梅 兰英 小妹'),
    splitNames('敏 静 丽 艳 娟 晓燕 海霞 红梅 雪琴 美玲 丽华 春燕 小芳 文静'),
    splitNames('梓涵 欣怡 雨桐 思琪 诗涵 佳怡 语嫣 可馨 若曦 晨曦'),
  ],
}

const CHECK_DIGIT_WEIGHTS = [7, 9, 10, 5, 8, 4, 2, 1, 6, 3, 7, 9, 10, 5, 8, 4, 2]

/** Creates an ID number with its check digit (GB 11643). `sequence` is odd for men. */
function createIdNumber(district: string, birthDate: string, sequence: number): string {
  const digits = `${district}${birthDate.replaceAll('-', '')}${String(sequence).padStart(3, '0')}`
  const weightedSum = CHECK_DIGIT_WEIGHTS.reduce((total, weight, i) => total + weight * Number(digits[i]), 0)
  return digits + '10X98765432'[weightedSum % 11]
}

/** Percentage of residents with the disease, by minimum age. */
const DISEASE_PERCENT_BY_AGE: Record<Disease, Record<number, number>> = {
  hypertension: { 35: 12, 50: 36, 65: 58 },
  diabetes: { 35: 5, 50: 16, 65: 24 },
  copd: { 55: 6, 70: 10 },
}

function createDiseases(age: number, { int, happens }: SeededRandom): Resident['diseases'] {
  const diseases: Resident['diseases'] = {}
  for (const disease of ['hypertension', 'diabetes', 'copd'] as const) {
    const percent =
      Object.entries(DISEASE_PERCENT_BY_AGE[disease]).findLast(
        ([minimumAge]) => age >= Number(minimumAge),
      )?.[1] ?? 0
    const diagnosisDay = CENSUS_DAY.subtract(int(800, 6000), 'day').format('YYYY-MM-DD')
    if (happens(percent / 100)) diseases[disease] = diagnosisDay
  }
  return diseases
}

interface MemberRole {
  relationship: string
  sex: Sex
  age: number
}

/** Creates the members of a household: a head, usually a spouse, children, and sometimes grandchildren or a parent. */
function createMemberRoles({ int, happens, pick }: SeededRandom): MemberRole[] {
  const head: MemberRole = { relationship: '02', sex: happens(0.75) ? '1' : '2', age: int(32, 88) }
  const memberRoles = [head]
  if (happens(head.age > 75 ? 0.5 : 0.9)) {
    const age = Math.min(Math.max(head.age + int(-5, 3), 22), 95)
    memberRoles.push({ relationship: head.sex === '1' ? '12' : '11', sex: head.sex === '1' ? '2' : '1', age })
  }
  const childCounts: Record<Sex, number> = { 1: 0, 2: 0 }
  for (let age = head.age - int(22, 30); age >= 0 && childCounts[1] + childCounts[2] < 2; age -= int(2, 9)) {
    if (!happens(age > 20 ? 0.12 : 0.55)) continue
    const sex = pick<Sex>(['1', '2'])
    childCounts[sex]++
    memberRoles.push({ relationship: `${sex === '1' ? 2 : 3}${childCounts[sex] + 1}`, sex, age })
    const grandchildAge = age - int(23, 29)
    if (grandchildAge >= 0 && happens(0.5)) {
      const grandchildSex = pick<Sex>(['1', '2'])
      memberRoles.push({
        relationship: grandchildSex === '1' ? '41' : '42',
        sex: grandchildSex,
        age: grandchildAge,
      })
    }
  }
  const parentAge = head.age + int(22, 30)
  if (parentAge <= 95 && happens(0.3)) {
    const sex = pick<Sex>(['1', '2', '2'])
    memberRoles.push({ relationship: sex === '1' ? '51' : '52', sex, age: parentAge })
  }
  return memberRoles
}

/** Creates complete households until they have at least `residentCount` members. */
export function createHouseholds(residentCount: number): Household[] {
  const households: Household[] = []
  const usedIdNumbers = new Set<string>()

  for (let householdNumber = 1; usedIdNumbers.size < residentCount; householdNumber++) {
    const random = createRandom(`household ${householdNumber}`)
    const { int, pick } = random
    const village = villages[householdNumber % villages.length]!
    const address = createAddress(village, int(0, 3), `${int(1, 120)}号`)
    const surnames = { family: pick(SURNAMES), married: pick(SURNAMES) }
    const phone = `1${pick(['38', '39', '50', '58', '77', '86'])}0000${int(1000, 9999)}`

    const members = createMemberRoles(random).map(({ relationship, sex, age }): Resident => {
      const birthDate = CENSUS_DAY.subtract(age, 'year').subtract(int(1, 364), 'day').format('YYYY-MM-DD')
      let sequence = int(0, 480) * 2 + Number(sex === '1')
      while (usedIdNumbers.has(createIdNumber(village.districtCode, birthDate, sequence))) sequence += 2
      const certNumId = createIdNumber(village.districtCode, birthDate, sequence)
      usedIdNumbers.add(certNumId)

      const generation = birthDate < '1965' ? 0 : birthDate < '1995' ? 1 : 2
      const hasMarriedIntoFamily = ['11', '12', '52'].includes(relationship)
      const height =
        age < 18 ? 50 + Math.round(age * 6.5) : int(sex === '1' ? 160 : 150, sex === '1' ? 178 : 166)
      return {
        residentName:
          (hasMarriedIntoFamily ? surnames.married : surnames.family) + pick(GIVEN_NAMES[sex][generation]),
        certNumId,
        sex,
        birthDate,
        age,
        relationship,
        phone: age < 14 ? '' : phone,
        height,
        weight: Math.round((height / 100) ** 2 * int(age < 18 ? 16 : 20, age < 18 ? 19 : 28)),
        diseases: createDiseases(age, random),
        address,
        doctor: getVillageDoctor(village),
      }
    })
    households.push({
      houseNum: `${village.code}${String(householdNumber).padStart(5, '0')}`,
      members: members as Household['members'],
    })
  }
  return households
}
