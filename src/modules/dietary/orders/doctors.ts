/** Stores the platform's village doctors. This device places orders for the one who is bound. */
import { toRecords, toText, uniqueBy } from '@/common/values'
import { findModel, sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { runInTransaction } from '@/database/write-queue'
import { useAppStore } from '@/store/app'
import { type DietaryPlatformDoctor, getVillageDoctorList } from '../platform'

const DOCTOR_TABLE = 'tcm_village_doctor'
export type VillageDoctor = TableRow<typeof DOCTOR_TABLE>

export const readVillageDoctors = (): Promise<VillageDoctor[]> =>
  sqlModel<VillageDoctor>(`SELECT * FROM ${DOCTOR_TABLE} ORDER BY is_bound DESC, status DESC, id`)

export const findBoundDoctors = (): Promise<VillageDoctor[]> =>
  findModel<VillageDoctor>(DOCTOR_TABLE, 'is_bound = 1')

export const bindDoctor = (doctorId: string): Promise<void> =>
  runInTransaction(async (tx) => {
    await tx.editModel(DOCTOR_TABLE, { is_bound: 0 })
    await tx.editModel(DOCTOR_TABLE, 'doctor_id = ?', { is_bound: 1 }, [doctorId])
  })

/** Replaces the stored doctors. The bound one stays bound if the platform still lists it. */
async function saveVillageDoctors(platformDoctors: readonly DietaryPlatformDoctor[]): Promise<void> {
  const now = Date.now()
  const getDoctorId = ({ doctor_id }: DietaryPlatformDoctor) => toText(doctor_id)
  const uniqueDoctors = uniqueBy(
    toRecords<DietaryPlatformDoctor>(platformDoctors).filter(getDoctorId),
    getDoctorId,
  )
  await runInTransaction(async (tx) => {
    const boundDoctors = await tx.findModel<VillageDoctor>(DOCTOR_TABLE, 'is_bound = 1')
    await tx.delModel(DOCTOR_TABLE)
    const rows = uniqueDoctors.map((doctor, i) => ({
      id: i + 1,
      doctor_id: getDoctorId(doctor),
      uid: toText(doctor.uid),
      name: doctor.real_name || doctor.nickname || '未命名',
      phone: toText(doctor.phone),
      work_time: toText(doctor.work_time),
      status: toText(doctor.doctor_status_text || doctor.status),
      is_bound: boundDoctors.some(({ doctor_id }) => doctor_id === getDoctorId(doctor)) ? 1 : 0,
      create_time: now,
      update_time: now,
    }))
    if (rows.length) await tx.addModel(DOCTOR_TABLE, rows)
  })
}

/** Returns false if the platform sent no list. */
export async function refreshVillageDoctors(): Promise<boolean> {
  const { status, data } = await getVillageDoctorList()
  if (status !== 200 || !Array.isArray(data?.list)) return false
  await saveVillageDoctors(data.list)
  return true
}

/** Returns undefined for an ID that isn't an exact number, because a rounded one could bill another doctor. */
export function toPlatformDoctorId(id: unknown): number | undefined {
  const numericId = Number(toText(id) || Number.NaN)
  return Number.isSafeInteger(numericId) ? numericId : undefined
}

/**
 * Returns the platform's ID of the village doctor for an order: the bound one, else that of the follow-up, else the
 * current user.
 */
export async function findOrderDoctorId(doctorNo: unknown): Promise<number | undefined> {
  const [boundDoctor] = await findBoundDoctors()
  if (boundDoctor) return toPlatformDoctorId(boundDoctor.doctor_id)
  const fallbackDoctorNo = toText(doctorNo || useAppStore().userInfo.doctorInfo?.doctorNo)
  if (!fallbackDoctorNo) return undefined
  const [platformDoctor] = await findModel<VillageDoctor>(DOCTOR_TABLE, 'uid = ? OR doctor_id = ?', [
    fallbackDoctorNo,
    fallbackDoctorNo,
  ])
  return toPlatformDoctorId(platformDoctor?.doctor_id ?? fallbackDoctorNo)
}
