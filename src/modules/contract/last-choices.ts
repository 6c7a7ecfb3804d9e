/** The team and the doctor of the last contract, with whom the next one mostly is. */
import { text } from '@/common/values'
import { isDoctorGone, teamWithNumber } from '@/contracts/teams'
import type { Form } from '@/forms/types'
import { platform } from '@/platform'
import { readRecord, type StoredRecord } from '@/records/stored'
import type { ChoiceKey } from '@/store/choices'

const TEAM_KEY = 'lastSelectedSigningTeam' satisfies ChoiceKey
export const DOCTOR_KEY = 'lastSelectedSigningDoctor'

const lastTeam = (): StoredRecord => readRecord(platform.storage.get(TEAM_KEY)) ?? {}

/** Nobody once that doctor has left. */
export function lastDoctor(): StoredRecord {
  const doctor = readRecord(platform.storage.get(DOCTOR_KEY))
  return doctor && !isDoctorGone(doctor.key) ? doctor : {}
}

/** The team brings its name and telephone number; without a team there is no doctor either. */
export function selectSigningTeam(form: Form, teamNo: unknown, remembers: boolean): void {
  if (!teamNo) {
    form.fill({ contractDocId: '', assesDocName: '', contractDoc: '', signingTeam: '', signingTeamTele: '' })
    return
  }
  const team = teamWithNumber(teamNo)
  if (!team) return
  form.fill({ signingTeam: team.teamName, signingTeamTele: text(team.mobile || team.phone) })
  if (!remembers) return
  const kept = { signingTeamNo: team.teamNo, teamName: team.teamName, teamData: team, timestamp: Date.now() }
  platform.storage.set(TEAM_KEY, JSON.stringify(kept))
}

export function setDefaultSigningTeam(form: Form): void {
  const { signingTeamNo } = lastTeam()
  if (form.record.signingTeamNo || !teamWithNumber(signingTeamNo)) return
  form.fill({ signingTeamNo: text(signingTeamNo) })
  selectSigningTeam(form, signingTeamNo, false)
}

/** Answers false when no doctor was chosen before. */
export function useLastDoctor(form: Form): boolean {
  const { key, text: name, teamNo } = lastDoctor()
  if (!key) return false
  form.fill({ contractDocId: text(key), contractDoc: text(name), assesDocName: text(name) })
  const team = teamWithNumber(teamNo || lastTeam().signingTeamNo)
  if (!form.record.signingTeamNo && team) {
    form.fill({ signingTeamNo: text(team.teamNo) })
    selectSigningTeam(form, team.teamNo, true)
  }
  return true
}

/** Where the team in the form comes from, or could come from. */
export function teamHint({ record, state }: Form): string {
  const name = teamWithNumber(record.signingTeamNo)?.teamName ?? ''
  const last = lastTeam()
  if (state.startsBlank) {
    if (record.signingTeamNo) {
      const isLast = text(last.signingTeamNo) === text(record.signingTeamNo)
      return `${isLast ? '自动应用最近选择' : '当前选择'}: ${name}`
    }
    return last.teamName ? `可选用最近记录: ${last.teamName}` : '暂无选择记录，请选择签约团队'
  }
  if (record.signingTeamNo) return `历史数据: ${name}`
  return last.teamName ? `最近记录: ${last.teamName}` : '暂无历史记录，请选择签约团队'
}
