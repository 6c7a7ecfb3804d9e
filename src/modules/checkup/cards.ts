import { safeDeepClone } from '@/common/clone'
import { type FlatKey, flatten } from '@/common/flatten'
import { toCodes } from '@/forms/conditions'
import { type Card, type Field, type Form, keysOf } from '@/forms/types'
import { blankCheckup, type Checkup } from './record'

/**
 * The form's record lists damaged sections under this key. Saves leave the stored text of such a section unchanged until
 * the doctor resets the section.
 */
export const DAMAGED_SECTIONS_KEY = 'damaged'

/** Keys outside the sections. `measuredArm` is used only by the form, and isn't stored. */
type TopLevelKey = 'residentName' | 'certNumId' | 'barcodeNum' | 'measuredArm' | typeof DAMAGED_SECTIONS_KEY

export type CheckupKey = FlatKey<Checkup> | TopLevelKey
export type CheckupField = Field<CheckupKey>
export type CheckupCard = Card<CheckupKey>

interface TabCard extends Pick<CheckupCard, 'title' | 'fields' | 'show' | 'nature'> {
  /** The card is shown only if the doctor's menu contains this path. */
  permission?: string
}

/** Returns the section that contains the card's values, such as `peData`. */
const getSectionName = ({ fields }: TabCard): string =>
  fields
    .flatMap(keysOf)
    .find((key) => key.includes('.'))!
    .split('.')[0]!

const createSectionDamagedCondition = (section: string) =>
  ({ key: DAMAGED_SECTIONS_KEY, has: section }) as const

function resetSection(form: Form, section: string): void {
  const blankSection = { [section]: safeDeepClone(blankCheckup[section as keyof Checkup]) }
  const otherDamagedSections = toCodes(form.record[DAMAGED_SECTIONS_KEY]).filter((other) => other !== section)
  form.fill({ ...flatten(blankSection), [DAMAGED_SECTIONS_KEY]: otherDamagedSections })
}

/**
 * Creates the card that is shown instead of a damaged section's cards. Blank cards would look as if nothing had been
 * found.
 */
const createDamageNotice = (tab: string, section: string, title: string): CheckupCard => ({
  title,
  tab,
  show: { all: [{ state: tab }, createSectionDamagedCondition(section)] },
  fields: [
    {
      kind: 'derived',
      label: '内容已损坏，无法读取',
      text: () => '保存体检不会改动原来的内容。重新填写后才能上传。',
      link: { label: '重新填写', run: (form) => resetSection(form, section) },
      wide: true,
    },
  ],
})

/**
 * Creates the cards of a tab. `tab` is its menu path. The form's state contains the menu paths that the doctor may open.
 */
export function createTabCards(tab: string, cards: readonly TabCard[]): CheckupCard[] {
  const getCardTitles = (section: string) =>
    cards.filter((card) => getSectionName(card) === section).map(({ title }) => title)
  return [
    ...[...new Set(cards.map(getSectionName))].map((section) =>
      createDamageNotice(tab, section, getCardTitles(section).join('、')),
    ),
    ...cards.map((card): CheckupCard => {
      const { permission, show, ...otherProperties } = card
      const conditions = [
        { state: tab },
        ...(permission ? [{ state: permission }] : []),
        ...(show ? [show] : []),
      ]
      return {
        ...otherProperties,
        tab,
        show: { all: [...conditions, { not: createSectionDamagedCondition(getSectionName(card)) }] },
      }
    }),
  ]
}
