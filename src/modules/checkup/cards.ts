/** What the tabs of the check-up are made of. */
import { safeDeepClone } from '@/common/clone'
import { type FlatKey, flatten } from '@/common/flatten'
import { toCodes } from '@/forms/conditions'
import { type Card, type Field, type Form, keysOf } from '@/forms/types'
import { blankCheckup, type Checkup } from './record'

/** Names the sections of the row that can't be read. They stay as they are until the doctor begins them anew. */
export const DAMAGED_SECTIONS_KEY = 'damaged'

/** What the row keeps beside the sections, and the arm that is being measured, which isn't stored. */
type HeaderKey = 'residentName' | 'certNumId' | 'barcodeNum' | 'measuredArm' | typeof DAMAGED_SECTIONS_KEY

export type CheckupKey = FlatKey<Checkup> | HeaderKey
export type CheckupField = Field<CheckupKey>
export type CheckupCard = Card<CheckupKey>

interface CardOfTab extends Pick<CheckupCard, 'title' | 'fields' | 'show' | 'nature'> {
  /** The path that the doctor's menu must hold. */
  right?: string
}

const sectionOf = ({ fields }: CardOfTab): string =>
  fields
    .flatMap(keysOf)
    .find((key) => key.includes('.'))!
    .split('.')[0]!

const isDamaged = (section: string) => ({ key: DAMAGED_SECTIONS_KEY, has: section }) as const

function beginAnew(form: Form, section: string): void {
  const blank = { [section]: safeDeepClone(blankCheckup[section as keyof Checkup]) }
  const others = toCodes(form.record[DAMAGED_SECTIONS_KEY]).filter((other) => other !== section)
  form.fill({ ...flatten(blank), [DAMAGED_SECTIONS_KEY]: others })
}

/** Stands in place of the cards of a section that can't be read: blank ones would say that nothing was found. */
const notice = (tab: string, section: string, title: string): CheckupCard => ({
  title,
  tab,
  show: { all: [{ state: tab }, isDamaged(section)] },
  fields: [
    {
      kind: 'derived',
      label: '内容已损坏，无法读取',
      text: () => '保存体检不会改动原来的内容。重新填写后才能上传。',
      link: { label: '重新填写', run: (form) => beginAnew(form, section) },
      wide: true,
    },
  ],
})

/** The cards of a tab. The page's state tells which paths the doctor's menu holds. */
export function createTabCards(tab: string, cards: readonly CardOfTab[]): CheckupCard[] {
  const titlesOf = (section: string) =>
    cards.filter((card) => sectionOf(card) === section).map(({ title }) => title)
  return [
    ...[...new Set(cards.map(sectionOf))].map((section) =>
      notice(tab, section, titlesOf(section).join('、')),
    ),
    ...cards.map((card): CheckupCard => {
      const { right, show, ...rest } = card
      const conditions = [{ state: tab }, ...(right ? [{ state: right }] : []), ...(show ? [show] : [])]
      return { ...rest, tab, show: { all: [...conditions, { not: isDamaged(sectionOf(card)) }] } }
    }),
  ]
}
