/** Functions that the list provides to its order cells. */
import type { InjectionKey } from 'vue'
import type { DietaryListRow } from '../list-rows'

export const openOrderKey: InjectionKey<(orderId: string, row: DietaryListRow) => void> = Symbol('open order')
/** Returns the name for a village doctor's ID on the platform. */
export const getDoctorNameKey: InjectionKey<(doctorId: string) => string> = Symbol('doctor name')
