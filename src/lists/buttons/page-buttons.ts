/**
 * Determines which buttons a list shows: those that the server grants the account, or the default ones if it grants
 * none.
 */
import { type ButtonConfig, getButtonConfig } from '@/store/permissions'

export interface ButtonOptions<Action> extends Partial<Omit<ButtonConfig, 'location'>> {
  run: Action
  /** Hidden unless the server grants the button. */
  onlyGranted?: true
}

/** The function to run, or options if the button differs from the default look of its key. */
export type ButtonDefinition<Action> = Action | ButtonOptions<Action>

/** Buttons by the key under which the server grants them, in their default order. */
export type ButtonDefinitions<Action> = Readonly<Record<string, ButtonDefinition<Action>>>

/** A button as the server grants it. `path` is its key, possibly followed by "?" and parameters. */
export interface GrantedButton {
  path: string
  name: string
}

export interface ShownButton<Action> extends GrantedButton, Omit<ButtonConfig, 'location' | 'label'> {
  run: Action
}

type AnyAction = (...args: never[]) => unknown

const getButtonOptions = <Action extends AnyAction>(
  button: ButtonDefinition<Action>,
): ButtonOptions<Action> => (typeof button === 'function' ? { run: button } : button)

const getButtonKey = ({ path }: GrantedButton) => path.split('?')[0]!

/**
 * Returns the granted buttons that the list supports. The default ones appear only if the server grants the page no
 * button at all.
 */
export function choosePageButtons<Action extends AnyAction>(
  listButtons: ButtonDefinitions<Action>,
  grantedButtons: readonly GrantedButton[],
): readonly ShownButton<Action>[] {
  const getDefaultButtons = () =>
    Object.keys(listButtons)
      .filter((key) => !getButtonOptions(listButtons[key]!).onlyGranted)
      .map((path) => ({ path, name: '' }))
  return (grantedButtons.length ? grantedButtons : getDefaultButtons())
    .filter((button) => Object.hasOwn(listButtons, getButtonKey(button)))
    .map(({ path, name }) => {
      const {
        run,
        onlyGranted: _,
        ...appearance
      } = getButtonOptions(listButtons[getButtonKey({ path, name })]!)
      const { type, icon, label = path } = { ...getButtonConfig(path), ...appearance }
      return { path, name: name || label, type, icon, run }
    })
}
