/** The village doctors of the platform, for whom orders are placed, and the one that this device is bound to. */
import { toRecords, toText, uniqueBy } from '@/common/values'
import { findModel, sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { runInTransaction } from '@/database/write-queue'
import { useAppStore } from '@/store/app'
import { getVillageDoctorList, type PlatformDoctor } from '../platform'

const TABLE = 'tcm_village_doctor'
export type VillageDoctor = TableRow<typeof TABLE>

export const villageDoctors = (): Promise<VillageDoctor[]> =>
  sqlModel<VillageDoctor>(`SELECT * FROM ${TABLE} ORDER BY is_bound DESC, status DESC, id`)

export const boundDoctors = (): Promise<VillageDoctor[]> => findModel<VillageDoctor>(TABLE, 'is_bound = 1')

export const bindDoctor = (doctorId: string): Promise<void> =>
  runInTransaction(async (tx) => {
    await tx.editModel(TABLE, { is_bound: 0 })
    await tx.editModel(TABLE, 'doctor_id = ?', { is_bound: 1 }, [doctorId])
  })

/** Whoever was bound stays so as long as the platform lists them. */
async function keep(listed: readonly PlatformDoctor[]): Promise<void> {
  const now = Date.now()
  const numberOf = ({ doctor_id }: PlatformDoctor) => toText(doctor_id)
  const doctors = uniqueBy(toRecords<PlatformDoctor>(listed).filter(numberOf), numberOf)
  await runInTransaction(async (tx) => {
    const bound = await tx.findModel<VillageDoctor>(TABLE, 'is_bound = 1')
    await tx.delModel(TABLE)
    const rows = doctors.map((doctor, i) => ({
      id: i + 1,
      doctor_id: numberOf(doctor),
      uid: toText(doctor.uid),
      name: doctor.real_name || doctor.nickname || '未命名',
      phone: toText(doctor.phone),
      work_time: toText(doctor.work_time),
      status: toText(doctor.doctor_status_text || doctor.status),
      is_bound: bound.some(({ doctor_id }) => doctor_id === numberOf(doctor)) ? 1 : 0,
      create_time: now,
      update_time: now,
    }))
    if (rows.length) await tx.addModel(TABLE, rows)
  })
}

/** Answers false when the platform gave no list. */
export async function refreshVillageDoctors(): Promise<boolean> {
  const { status, data } = await getVillageDoctorList()
  if (status !== 200 || !Array.isArray(data?.list)) return false
  await keep(data.list)
  return true
}

/** Orders name their doctor by a number. One that isn't exact would bill nobody, or somebody else. */
export function toPlatformNumber(id: unknown): number | undefined {
  const number = Number(toText(id) || Number.NaN)
  return Number.isSafeInteger(number) ? number : undefined
}

/**
 * The number under which the platform knows the doctor of a follow-up: the bound one, else the one who has recorded it.
 */
export async function findPayingDoctor(doctorNo: unknown): Promise<number | undefined> {
  const [bound] = await boundDoctors()
  if (bound) return toPlatformNumber(bound.doctor_id)
  const number = toText(doctorNo || useAppStore().userInfo.doctorInfo?.doctorNo)
  if (!number) return undefined
  const [known] = await findModel<VillageDoctor>(TABLE, 'uid = ? OR doctor_id = ?', [number, number])
  return toPlatformNumber(known?.doctor_id ?? number)
}
