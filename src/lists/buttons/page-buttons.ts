/** Which buttons a list shows: of those that it offers, what the server grants the account, else the usual ones. */
import { type ButtonConfig, getButtonConfig } from '@/store/permissions'

export interface ButtonOptions<Act> extends Partial<Omit<ButtonConfig, 'location'>> {
  run: Act
  /** Not usual: it needs the server's grant. */
  onlyGranted?: true
}

/** What a tap does. How the button looks is said beside it only where that isn't usual for its key. */
export type Button<Act> = Act | ButtonOptions<Act>

/** By the key under which the server grants them, in the order in which they are usually shown. */
export type Buttons<Act> = Readonly<Record<string, Button<Act>>>

/** As the server grants it. The path is the button's key, possibly followed by "?" and parameters. */
export interface GrantedButton {
  path: string
  name: string
}

export interface ShownButton<Act> extends GrantedButton, Omit<ButtonConfig, 'location' | 'label'> {
  run: Act
}

type AnyAct = (...args: never[]) => unknown

const optionsOf = <Act extends AnyAct>(button: Button<Act>): ButtonOptions<Act> =>
  typeof button === 'function' ? { run: button } : button

const keyOf = ({ path }: GrantedButton) => path.split('?')[0]!

/** Once the server grants any button of a page, only those count, in the tool bar and in the rows. */
export function choosePageButtons<Act extends AnyAct>(
  offered: Buttons<Act>,
  granted: readonly GrantedButton[],
): readonly ShownButton<Act>[] {
  const usual = () =>
    Object.keys(offered)
      .filter((key) => !optionsOf(offered[key]!).onlyGranted)
      .map((path) => ({ path, name: '' }))
  return (granted.length ? granted : usual())
    .filter((button) => Object.hasOwn(offered, keyOf(button)))
    .map(({ path, name }) => {
      const { run, onlyGranted: _, ...look } = optionsOf(offered[keyOf({ path, name })]!)
      const { type, icon, label = path } = { ...getButtonConfig(path), ...look }
      return { path, name: name || label, type, icon, run }
    })
}
