import { expect, it } from 'vitest'
import { type MethodWrapper, wrapMethod } from './wrap'

it('asks the last one around a method first, each of them once, until it is taken away', () => {
  const service: { say?: (text: string) => string; name: string } = {
    name: 'a',
    say(text) {
      return `${this.name}:${text}`
    },
  }
  const inner: MethodWrapper<(text: string) => string> = (say, text) => say(`(${text})`)
  const outer: MethodWrapper<(text: string) => string> = (say, text) => say(`[${text}]`)
  const speaking = service as Required<typeof service>
  const removeInner = wrapMethod(speaking, 'say', inner)
  wrapMethod(speaking, 'say', outer)
  expect([wrapMethod(speaking, 'say', inner), speaking.say('x')]).toEqual([undefined, 'a:([x])'])
  removeInner?.()
  expect(speaking.say('x')).toBe('a:[x]')
  service.say = undefined
  expect(wrapMethod(speaking, 'say', inner)).toBeUndefined()
})
