/** What the tabs of the check-up are made of. */
import type { FlatKey } from '@/common/flatten'
import type { Card, Field } from '@/forms/types'
import type { Checkup } from '@/records/checkup'

/** What the row keeps beside the sections, and the arm that is being measured, which isn't stored. */
type HeaderKey = 'residentName' | 'certNumId' | 'barcodeNum' | 'measuredArm'

export type CheckupKey = FlatKey<Checkup> | HeaderKey
export type CheckupField = Field<CheckupKey>
export type CheckupCard = Card<CheckupKey>

interface CardOfTab extends Pick<CheckupCard, 'title' | 'fields' | 'show' | 'nature'> {
  /** The path that the doctor's menu must hold. */
  right?: string
}

/** The cards of a tab. The page's state tells which paths the doctor's menu holds. */
export const cardsOf = (tab: string, cards: readonly CardOfTab[]): CheckupCard[] =>
  cards.map(({ right, show, ...card }) => ({
    ...card,
    tab,
    show: { all: [{ state: tab }, ...(right ? [{ state: right }] : []), ...(show ? [show] : [])] },
  }))
