import { createHash } from 'node:crypto'
import { type Menu, menus } from './menus'
import type { Village } from './places'
import { createServerId } from './random'

export const hospital = { name: '青禾县柳溪镇中心卫生院', code: '439921101H01' }

export interface Doctor {
  id: string
  doctorNo: string
  name: string
  mobile: string
  teamNo: string
}

const createDoctor = (number: number, name: string, teamNo: string): Doctor => ({
  id: createServerId(`doctor ${number}`),
  doctorNo: `D${String(number).padStart(4, '0')}`,
  name,
  mobile: `1390000${String(1000 + number)}`,
  teamNo,
})

export const doctors = [
  createDoctor(1, '周明慧', 'T01'),
  createDoctor(2, '李国栋', 'T01'),
  createDoctor(3, '陈秀兰', 'T01'),
  createDoctor(4, '赵文斌', 'T02'),
  createDoctor(5, '孙丽萍', 'T02'),
  createDoctor(6, '何永康', 'T02'),
] as const

export const teams = [
  { teamNo: 'T01', teamName: '柳溪家庭医生一队', leader: doctors[0] },
  { teamNo: 'T02', teamName: '柳溪家庭医生二队', leader: doctors[3] },
]

export const getVillageDoctor = (village: Village): Doctor =>
  doctors[Number(village.code.slice(-1)) % doctors.length]!

const md5 = (text: string) => createHash('md5').update(text).digest('hex')
const sha1 = (text: string) => createHash('sha1').update(text).digest('hex')

interface User {
  id: string
  account: string
  /** SHA-1 of the password's MD5, both in hexadecimal. */
  password: string
  realName: string
  doctorInfo: { id: string; doctorNo: string; name: string; doctorName: string }
  menuList: Menu[]
}

const createUser = (
  account: string,
  password: string,
  { id, doctorNo, name }: Doctor,
  menuList: Menu[],
): User => ({
  id: createServerId(`user ${account}`),
  account,
  password: sha1(md5(password)),
  realName: name,
  doctorInfo: { id, doctorNo, name, doctorName: name },
  menuList,
})

/** This account has all permissions. */
export const mainAccount = { account: 'demo', password: 'demo1234' }

/** Each of these accounts sees the records of half of the villages. */
const restrictedAccounts = ['liguodong', 'chenxiulan']

export const users = [
  createUser(mainAccount.account, mainAccount.password, doctors[0], menus),
  ...restrictedAccounts.map((account, i) =>
    createUser(account, mainAccount.password, doctors[i + 1]!, menus),
  ),
  /** This account has no permissions yet. */
  createUser('newcomer', 'newcomer1234', doctors[4], []),
]

/** Returns a filter for the grids that an account may see, or undefined if it may see all. */
export function createGridFilter(account: unknown): ((divisionId: unknown) => boolean) | undefined {
  const accountIndex = restrictedAccounts.indexOf(String(account))
  return accountIndex < 0
    ? undefined
    : (divisionId) => Number(String(divisionId).slice(-1)) % 2 === accountIndex
}

/** `passwordDigest` is the MD5 of the password, which every request contains. */
export const isLoginAllowed = (account: unknown, passwordDigest: unknown): boolean =>
  users.some((user) => user.account === account && user.password === sha1(String(passwordDigest)))
