/** The team and the doctor of the last contract, with whom the next one mostly is. */
import { toText } from '@/common/values'
import { findDoctorTeam, isDoctorGone } from '@/contracts/teams'
import type { Form } from '@/forms/types'
import { platform } from '@/platform'
import { parseRecord, type StoredRecord } from '@/records/stored'
import type { ChoiceStorageKey } from '@/store/choices'

const TEAM_KEY = 'lastSelectedSigningTeam' satisfies ChoiceStorageKey
export const DOCTOR_KEY = 'lastSelectedSigningDoctor'

const lastTeam = (): StoredRecord => parseRecord(platform.storage.get(TEAM_KEY)) ?? {}

/** Nobody once that doctor has left. */
export function readLastDoctor(): StoredRecord {
  const doctor = parseRecord(platform.storage.get(DOCTOR_KEY))
  return doctor && !isDoctorGone(doctor.key) ? doctor : {}
}

/** The team brings its name and telephone number; without a team there is no doctor either. */
export function selectSigningTeam(form: Form, teamNo: unknown, remembers: boolean): void {
  if (!teamNo) {
    form.fill({ contractDocId: '', assesDocName: '', contractDoc: '', signingTeam: '', signingTeamTele: '' })
    return
  }
  const team = findDoctorTeam(teamNo)
  if (!team) return
  form.fill({ signingTeam: team.teamName, signingTeamTele: toText(team.mobile || team.phone) })
  if (!remembers) return
  const kept = { signingTeamNo: team.teamNo, teamName: team.teamName, teamData: team, timestamp: Date.now() }
  platform.storage.set(TEAM_KEY, JSON.stringify(kept))
}

export function setDefaultSigningTeam(form: Form): void {
  const { signingTeamNo } = lastTeam()
  if (form.record.signingTeamNo || !findDoctorTeam(signingTeamNo)) return
  form.fill({ signingTeamNo: toText(signingTeamNo) })
  selectSigningTeam(form, signingTeamNo, false)
}

/** Answers false when no doctor was chosen before. */
export function useLastDoctor(form: Form): boolean {
  const { key, text: name, teamNo } = readLastDoctor()
  if (!key) return false
  form.fill({ contractDocId: toText(key), contractDoc: toText(name), assesDocName: toText(name) })
  const team = findDoctorTeam(teamNo || lastTeam().signingTeamNo)
  if (!form.record.signingTeamNo && team) {
    form.fill({ signingTeamNo: toText(team.teamNo) })
    selectSigningTeam(form, team.teamNo, true)
  }
  return true
}

/** Where the team in the form comes from, or could come from. */
export function getTeamHint({ record, state }: Form): string {
  const name = findDoctorTeam(record.signingTeamNo)?.teamName ?? ''
  const last = lastTeam()
  if (state.startsBlank) {
    if (record.signingTeamNo) {
      const isLast = toText(last.signingTeamNo) === toText(record.signingTeamNo)
      return `${isLast ? '自动应用最近选择' : '当前选择'}: ${name}`
    }
    return last.teamName ? `可选用最近记录: ${last.teamName}` : '暂无选择记录，请选择签约团队'
  }
  if (record.signingTeamNo) return `历史数据: ${name}`
  return last.teamName ? `最近记录: ${last.teamName}` : '暂无历史记录，请选择签约团队'
}
