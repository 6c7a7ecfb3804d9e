/** The teams and doctors with whom contracts are signed, as last received from the server. */
import { toText } from '@/common/values'
import { getDoctorList, getServiceData, setCachedConfig } from '@/config/cache'
import type { DoctorTeam } from '@/config/types'
import type { OptionItem } from '@/dictionary'

const getDoctorTeams = (): DoctorTeam[] => getServiceData().doctorTeamList ?? []

export const findDoctorTeam = (teamNo: unknown): DoctorTeam | undefined =>
  teamNo ? getDoctorTeams().find((team) => String(team.teamNo) === String(teamNo)) : undefined

/** Whether the team no longer exists, so that no new contract can be signed with it. */
export const isTeamGone = (teamNo: unknown): boolean =>
  !!teamNo && getDoctorTeams().length > 0 && !findDoctorTeam(teamNo)

export const getTeamOptions = (): OptionItem[] =>
  getDoctorTeams().map(({ teamNo, teamName }) => ({ value: String(teamNo), text: teamName }))

export interface ContractDoctor {
  /** Identifies the doctor in contracts. */
  key: string
  text: string
  doctorNo: string
  teamName: string
  teamNo: string
}

const NO_TEAM_LABEL = '未分组'

/** Lists each doctor once, with the first team that contains them. Doctors without a team come last. */
export function getContractDoctors(): ContractDoctor[] {
  const listedDoctors = getDoctorList()
  const doctors = new Map<string, ContractDoctor>()
  for (const { teamNo, teamName = '', hds = [] } of getDoctorTeams()) {
    for (const { doctorCode, doctorName = '', doctorNo } of hds) {
      const key = String(doctorCode ?? '')
      if (!key || doctors.has(key)) continue
      const listedDoctor = listedDoctors.find((doctor) => String(doctor.doctorNo) === key)
      const doctorNumber = String(doctorNo || listedDoctor?.doctorNo || '')
      doctors.set(key, { key, text: doctorName, doctorNo: doctorNumber, teamName, teamNo: String(teamNo) })
    }
  }
  for (const { doctorNo, name } of listedDoctors) {
    const key = String(doctorNo ?? '')
    if (!key || doctors.has(key)) continue
    doctors.set(key, { key, text: name ?? '', doctorNo: key, teamName: NO_TEAM_LABEL, teamNo: '' })
  }
  return [...doctors.values()]
}

/** Whether no list contains the doctor any more, so that no new contract can be signed with them. */
export function isDoctorGone(id: unknown): boolean {
  const doctors = getContractDoctors()
  return (
    !!id && doctors.length > 0 && !doctors.some(({ key, doctorNo }) => [key, doctorNo].includes(toText(id)))
  )
}

/** Returns all doctors if the team has none. */
export function getDoctorsOfTeam(
  doctors: readonly ContractDoctor[],
  teamNo: unknown,
): readonly ContractDoctor[] {
  const teamDoctors = doctors.filter((doctor) => doctor.teamNo === String(teamNo ?? ''))
  return teamNo && teamDoctors.length ? teamDoctors : doctors
}

/** Saves the phone number that the doctor has corrected. The next download of the teams replaces it. */
export function saveTeamPhone(teamNo: unknown, mobile: string): void {
  if (!mobile || findDoctorTeam(teamNo)?.mobile === mobile) return
  const serviceData = getServiceData()
  const isSameTeam = (team: DoctorTeam) => String(team.teamNo) === String(teamNo)
  setCachedConfig('serviceData', {
    ...serviceData,
    doctorTeamList: getDoctorTeams().map((team) => (isSameTeam(team) ? { ...team, mobile } : team)),
  })
}
