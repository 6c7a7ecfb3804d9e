import { expect, it } from 'vitest'
import { type Around, wrap } from './wrap'

it('asks the last one around a method first, each of them once, until it is taken away', () => {
  const service: { say?: (text: string) => string; name: string } = {
    name: 'a',
    say(text) {
      return `${this.name}:${text}`
    },
  }
  const inner: Around<(text: string) => string> = (say, text) => say(`(${text})`)
  const outer: Around<(text: string) => string> = (say, text) => say(`[${text}]`)
  const speaking = service as Required<typeof service>
  const removeInner = wrap(speaking, 'say', inner)
  wrap(speaking, 'say', outer)
  expect([wrap(speaking, 'say', inner), speaking.say('x')]).toEqual([undefined, 'a:([x])'])
  removeInner?.()
  expect(speaking.say('x')).toBe('a:[x]')
  service.say = undefined
  expect(wrap(speaking, 'say', inner)).toBeUndefined()
})
