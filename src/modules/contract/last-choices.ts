/** Stores the last selected team and doctor, to suggest them for the next contract. */
import { toText } from '@/common/values'
import { findDoctorTeam, isDoctorGone } from '@/contracts/teams'
import type { Form } from '@/forms/types'
import { platform } from '@/platform'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import type { ChoiceStorageKey } from '@/store/remembered-choices'

const LAST_TEAM_STORAGE_KEY = 'lastSelectedSigningTeam' satisfies ChoiceStorageKey
export const LAST_DOCTOR_STORAGE_KEY = 'lastSelectedSigningDoctor'

const readLastTeam = (): StoredRecord => parseRecord(platform.storage.get(LAST_TEAM_STORAGE_KEY)) ?? {}

/** Returns an empty record if no doctor is stored, or if the doctor is no longer available for new contracts. */
export function readLastDoctor(): StoredRecord {
  const doctor = parseRecord(platform.storage.get(LAST_DOCTOR_STORAGE_KEY))
  return doctor && !isDoctorGone(doctor.key) ? doctor : {}
}

/** Fills in the team's name and telephone number. Without a team, clears the doctor as well. */
export function selectSigningTeam(form: Form, teamNo: unknown, shouldStore: boolean): void {
  if (!teamNo) {
    form.fill({ contractDocId: '', assesDocName: '', contractDoc: '', signingTeam: '', signingTeamTele: '' })
    return
  }
  const team = findDoctorTeam(teamNo)
  if (!team) return
  form.fill({ signingTeam: team.teamName, signingTeamTele: toText(team.mobile || team.phone) })
  if (!shouldStore) return
  const storedTeam = {
    signingTeamNo: team.teamNo,
    teamName: team.teamName,
    teamData: team,
    timestamp: Date.now(),
  }
  platform.storage.set(LAST_TEAM_STORAGE_KEY, JSON.stringify(storedTeam))
}

export function setDefaultSigningTeam(form: Form): void {
  const { signingTeamNo } = readLastTeam()
  if (form.record.signingTeamNo || !findDoctorTeam(signingTeamNo)) return
  form.fill({ signingTeamNo: toText(signingTeamNo) })
  selectSigningTeam(form, signingTeamNo, false)
}

/** Returns false if no doctor was selected before. */
export function useLastDoctor(form: Form): boolean {
  const { key, text: name, teamNo } = readLastDoctor()
  if (!key) return false
  form.fill({ contractDocId: toText(key), contractDoc: toText(name), assesDocName: toText(name) })
  const team = findDoctorTeam(teamNo || readLastTeam().signingTeamNo)
  if (!form.record.signingTeamNo && team) {
    form.fill({ signingTeamNo: toText(team.teamNo) })
    selectSigningTeam(form, team.teamNo, true)
  }
  return true
}

/** Returns the hint below the team: where the selected team comes from, or which one was selected last. */
export function getTeamHint({ record, state }: Form): string {
  const teamName = findDoctorTeam(record.signingTeamNo)?.teamName ?? ''
  const lastTeam = readLastTeam()
  if (state.startsBlank) {
    if (record.signingTeamNo) {
      const isLastTeam = toText(lastTeam.signingTeamNo) === toText(record.signingTeamNo)
      return `${isLastTeam ? '自动应用最近选择' : '当前选择'}: ${teamName}`
    }
    return lastTeam.teamName ? `可选用最近记录: ${lastTeam.teamName}` : '暂无选择记录，请选择签约团队'
  }
  if (record.signingTeamNo) return `历史数据: ${teamName}`
  return lastTeam.teamName ? `最近记录: ${lastTeam.teamName}` : '暂无历史记录，请选择签约团队'
}
