/** The teams and doctors with whom contracts are made, as the server sent them last. */
import { toText } from '@/common/values'
import { getDoctorList, getServiceData, setCachedConfig } from '@/config/cache'
import type { DoctorTeam } from '@/config/types'
import type { OptionItem } from '@/dictionary'

const doctorTeams = (): DoctorTeam[] => getServiceData().doctorTeamList ?? []

export const findDoctorTeam = (teamNo: unknown): DoctorTeam | undefined =>
  teamNo ? doctorTeams().find((team) => String(team.teamNo) === String(teamNo)) : undefined

/** It was there once. Nobody signs anew with it. */
export const isTeamGone = (teamNo: unknown): boolean =>
  !!teamNo && doctorTeams().length > 0 && !findDoctorTeam(teamNo)

export const getTeamOptions = (): OptionItem[] =>
  doctorTeams().map(({ teamNo, teamName }) => ({ value: String(teamNo), text: teamName }))

export interface ContractDoctor {
  /** By which contracts name the doctor. */
  key: string
  text: string
  doctorNo: string
  teamName: string
  teamNo: string
}

const NO_TEAM = '未分组'

/** Each doctor once, under the first team that lists them; then those without a team. */
export function getContractDoctors(): ContractDoctor[] {
  const listed = getDoctorList()
  const doctors = new Map<string, ContractDoctor>()
  for (const { teamNo, teamName = '', hds = [] } of doctorTeams()) {
    for (const { doctorCode, doctorName = '', doctorNo } of hds) {
      const key = String(doctorCode ?? '')
      if (!key || doctors.has(key)) continue
      const known = listed.find((doctor) => String(doctor.doctorNo) === key)
      const number = String(doctorNo || known?.doctorNo || '')
      doctors.set(key, { key, text: doctorName, doctorNo: number, teamName, teamNo: String(teamNo) })
    }
  }
  for (const { doctorNo, name } of listed) {
    const key = String(doctorNo ?? '')
    if (!key || doctors.has(key)) continue
    doctors.set(key, { key, text: name ?? '', doctorNo: key, teamName: NO_TEAM, teamNo: '' })
  }
  return [...doctors.values()]
}

/** No list has the doctor any more. Nobody signs anew with them, either. */
export function isDoctorGone(id: unknown): boolean {
  const doctors = getContractDoctors()
  return (
    !!id && doctors.length > 0 && !doctors.some(({ key, doctorNo }) => [key, doctorNo].includes(toText(id)))
  )
}

/** The doctors of a team; everybody when it has none of its own. */
export function getDoctorsOfTeam(
  doctors: readonly ContractDoctor[],
  teamNo: unknown,
): readonly ContractDoctor[] {
  const own = doctors.filter((doctor) => doctor.teamNo === String(teamNo ?? ''))
  return teamNo && own.length ? own : doctors
}

/** A corrected telephone number holds until the server sends the teams anew. */
export function saveTeamPhone(teamNo: unknown, mobile: string): void {
  if (!mobile || findDoctorTeam(teamNo)?.mobile === mobile) return
  const data = getServiceData()
  const isThis = (team: DoctorTeam) => String(team.teamNo) === String(teamNo)
  setCachedConfig('serviceData', {
    ...data,
    doctorTeamList: doctorTeams().map((team) => (isThis(team) ? { ...team, mobile } : team)),
  })
}
