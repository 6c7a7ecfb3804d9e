/** What the list gives to the cells with its orders. */
import type { InjectionKey } from 'vue'
import type { DietaryListRow } from '../list-rows'

export const openOrderKey: InjectionKey<(number: string, row: DietaryListRow) => void> = Symbol('open order')
/** By the doctor's number on the platform. */
export const doctorNameKey: InjectionKey<(id: string) => string> = Symbol('doctor name')
