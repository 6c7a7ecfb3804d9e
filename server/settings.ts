/** Reads the host's settings from environment variables. An invalid value stops the start. */

export function readPortSetting(name: string, fallback: number): number {
  const text = process.env[name]
  if (!text) return fallback
  const value = Number(text)
  if (!Number.isInteger(value) || value < 1 || value > 65_535) throw new Error(`${name} is no port: ${text}`)
  return value
}

/** Returns the origins of a list of addresses, separated by spaces, commas or semicolons, Chinese ones included. */
export function readOriginsSetting(name: string, fallback: string[]): string[] {
  const text = process.env[name]
  if (text === undefined) return fallback
  return text
    .split(/[\s,，、;；]/)
    .filter(Boolean)
    .map((address) => {
      if (!/^https?:\/\//.test(address) || !URL.canParse(address)) {
        throw new Error(`${name}: "${address}" is no address like https://platform.example:8443`)
      }
      return new URL(address).origin
    })
}
