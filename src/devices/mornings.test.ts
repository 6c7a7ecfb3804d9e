/** Chance plays the morning: whatever the devices' clocks say and in whatever order they talk, nobody gets another's value. */
import { afterEach, expect, it, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import { stackedPageKey } from '@/navigation/page'
import { installTestPlatform } from '@/platform/testing'
import { createRandom } from '../../sample/data/chance'
import { MONITOR_CHANNEL_UUIDS } from './blood-pressure/driver'
import { RECORD_ACCESS_CONTROL_POINT, toFullUuid } from './gatt'
import { devicesByType } from './kinds'
import type { ReadingType } from './types'
import { useReadings } from './use-readings'

/** By hand many more, `MORNINGS=5000 npx vitest run src/devices/mornings.test.ts`. */
const MORNINGS = Number(process.env.MORNINGS ?? 200)
/** Devices are new every few days, and what they told before is known from then on. */
const DAYS = 4
const RESIDENTS = 6

const SECOND = 1_000
const MINUTE = 60 * SECOND

/**
 * Keeps the lowest eight bits, so a number can be split over two bytes: 2026 becomes 234 here and
 * 7 with `>> 8`.
 */
const low = (value: number) => value & 0xff
/**
 * Seven bytes in local time: the year with its low byte first, the month counted from 1, then day,
 * hour, minute and second.
 */
const clockBytes = (time: number) => {
  const date = new Date(time)
  const year = date.getFullYear()
  const day = [low(year), year >> 8, date.getMonth() + 1, date.getDate()]
  return [...day, date.getHours(), date.getMinutes(), date.getSeconds()]
}

const monitor = {
  service: toFullUuid(0x1810),
  characteristic: toFullUuid(0x2a35),
  takes: [20, 48],
  // The first byte must agree with the length of `time`: the bit worth 2 announces the clock
  // bytes. Without a clock it is 4, and the bytes after the values move up.
  frame: (value: number, time: number[]) =>
    [time.length ? 6 : 4, 130 + value, 0, 80, 0, 100, 0].concat(time, 70, 0),
} as const

/**
 * Values are few, so that residents have the same. The number counts a device's measurements. How long one takes is in
 * seconds.
 */
const DEVICES = [
  { devType: 'Bioland-BPM', ...monitor },
  { devType: 'YUWELL-BPM', ...monitor },
  {
    devType: 'Bioland-IT',
    service: toFullUuid(0x1809),
    characteristic: toFullUuid(0x2a1c),
    takes: [5, 8],
    frame: (value: number, time: number[]) => [time.length ? 2 : 0, 109 + low(value), 1, 0, 255, ...time],
  },
  {
    devType: 'Bioland-BGM',
    service: toFullUuid(0x1808),
    characteristic: toFullUuid(0x2a18),
    takes: [5, 8],
    // The number takes two bytes, low one first. The clock bytes are announced unconditionally,
    // which is why `isClockless` excludes this device.
    frame: (value: number, time: number[], number: number) => [
      2,
      low(number),
      number >> 8,
      ...time,
      90 + value,
      0xb0,
      0x11,
    ],
  },
] as const

/**
 * Keeps the true owner next to the bytes, which themselves say nothing about whose they are.
 */
interface Measurement {
  resident: string
  bytes: number[]
}

type Traits = (typeof DEVICES)[number]

const { central, navigation } = installTestPlatform()

/** What is being told at this moment, and by whom it was measured. */
let told: Measurement | undefined

/**
 * Plays one device for a whole week. Its clock's character is drawn once; its memory outlives
 * every disconnection, as a real one's would. All chance comes from the week's generator, so an
 * added or moved draw changes everything that follows in that week.
 */
function createDevice(id: string, traits: Traits, { int, pick, happens }: ReturnType<typeof createRandom>) {
  const isNumbered = traits.devType === 'Bioland-BGM'
  const isAsked = isNumbered || traits.devType === 'YUWELL-BPM'
  const device = central.add(id, id, {
    [traits.service]: {
      [traits.characteristic]: { notify: true },
      ...(isAsked && { [RECORD_ACCESS_CONTROL_POINT.characteristic]: { notify: true, write: true } }),
    },
    ...(traits.devType === 'YUWELL-BPM' && {
      [MONITOR_CHANNEL_UUIDS.service]: { [MONITOR_CHANNEL_UUIDS.notices]: { notify: true } },
    }),
  })
  const { driver } = devicesByType[traits.devType]
  const kind = pick(['right', 'wrong', 'still', 'none'])
  const isClockless = kind === 'none' && !isNumbered
  // A wrong clock is off by at least 20 seconds and at most 100,000, about 28 hours, in either
  // direction. The others deviate by two seconds at most.
  const error = kind === 'wrong' ? pick([-1, 1]) * int(20, 10 ** int(2, 5)) * SECOND : int(-2, 2) * SECOND
  const leavesSecondsOut = happens(0.3)
  const readClock = () => {
    if (isClockless) return []
    // A stopped clock gives each measurement the same time, so equal values produce equal bytes
    // unless they are numbered.
    const time = kind === 'still' ? new Date(2000, 0, 1).getTime() : Date.now() + error
    // Rounds down to the full minute: 08:30:47 is told as 08:30:00.
    return clockBytes(leavesSecondsOut ? time - (time % MINUTE) : time)
  }
  const memory: Measurement[] = []
  let freeAt = 0
  /** Over some links a device tells nothing until it is told once more to report. */
  let speaksAfter = 0

  // Sets `told` right before sending, so that whoever takes the reading can look up its owner.
  // Whether the device may speak is decided when the time has come, not when the message is
  // planned. Without a measurement nothing is sent.
  function tellIn(ms: number, measurement?: Measurement): void {
    setTimeout(() => {
      told = measurement
      if (measurement && device.restarts >= speaksAfter) device.send(traits.characteristic, measurement.bytes)
    }, ms)
  }

  /** Hands over what it has stored, late, doubled or in another order. */
  function handOver(): void {
    // The slice is a copy, so reordering and doubling leave `memory` in the order of measuring, on
    // which the record numbers and `at(-1)` depend.
    const stored = memory.slice(isClockless ? -1 : -pick([1, 3, 20]))
    if (happens(0.3)) stored.sort(() => int(-1, 1))
    if (happens(0.3)) stored.push(...stored)
    // The first stored reading comes after 45 seconds at most and later gaps last up to 30, both
    // within the minute that `determineMeasurementTimes` allows for stored readings.
    let ms = isClockless ? 200 : int(0, 45) * SECOND
    for (const measurement of stored) {
      tellIn(ms, measurement)
      ms += happens(0.2) ? int(0, 30) * SECOND : 200
    }
  }

  // How many requests and restarts have been dealt with; `answer` compares them with the device's
  // own counters to notice new ones.
  let answered = 0
  let restarts = 0
  /** A glucose meter speaks only when it is asked. */
  function answer(): void {
    if (device.restarts > restarts) handOver()
    restarts = device.restarts
    // Several requests since the last look get a single answer, the latest record. Before the
    // first measurement there is none, and the device stays silent.
    if (device.written.length > answered) tellIn(pick([100, 500, 9_000]), memory.at(-1))
    answered = device.written.length
  }

  return {
    traits,
    answer,
    async connect(): Promise<void> {
      if (driver.isConnected()) return
      device.isOn = true
      speaksAfter = device.restarts + (traits.devType === 'YUWELL-BPM' && happens(0.3) ? 1 : 0)
      const isConnected = driver.connect(id)
      // The clock is faked, so time must move before the connection is awaited; otherwise timers
      // it depends on would never fire.
      await vi.advanceTimersByTimeAsync(2 * SECOND)
      if ((await isConnected) && !isNumbered) handOver()
    },
    leave: () => device.switchOff(),
    isFree: () => Date.now() >= freeAt,
    /** Answers in how many seconds it will know. */
    measure(resident: string): number {
      const [least, most] = traits.takes
      const seconds = int(least, most)
      freeAt = Date.now() + seconds * SECOND
      const begin = () => device.send(MONITOR_CHANNEL_UUIDS.notices, [5])
      begin()
      if (happens(0.1)) setTimeout(begin, int(0, seconds) * SECOND)
      // The clock is read at the end of the measurement. The result is stored even when nobody is
      // connected, and may then arrive later as a stored reading.
      setTimeout(() => {
        const bytes = traits.frame(int(0, 2), readClock(), memory.length + 1)
        memory.push({ resident, bytes: [...bytes] })
        if (!driver.isConnected() || isNumbered) return
        tellIn(int(0, 2) * SECOND, memory.at(-1))
        // Sometimes the same bytes come again later, possibly when the next resident is already
        // there.
        if (happens(0.1)) tellIn(int(0, isClockless ? 20 : 100) * SECOND, memory.at(-1))
      }, seconds * SECOND)
      return seconds
    },
  }
}

/** Whom a page is about, and since when the same form is about them. */
interface About {
  resident: string
  /**
   * 0 for a newly opened page; the current time when an open form moves on to the next resident.
   */
  since: number
}

/**
 * Runs `useReadings` without a mounted component: the app provides the page, and the scope
 * collects the effects so that the returned function can end them.
 */
async function openPage(about: About, take: (resident: string, isOurs: boolean) => void) {
  await navigation.open('/page')
  const page = { ...navigation.stack.at(-1)!, component: {}, hooks: [] }
  const scope = effectScope()
  const devTypes = DEVICES.map(({ devType }): ReadingType => devType)
  createApp({})
    .provide(stackedPageKey, page)
    .runWithContext(() =>
      scope.run(() =>
        useReadings(devTypes, (_, isOurs) => take(told!.resident, isOurs), {
          // Read through functions, because the test changes `about` in place while the page stays
          // open.
          resident: () => about.resident,
          since: () => about.since,
        }),
      ),
    )
  return () => scope.stop()
}

// Also restores the real clock when a week ends with an error.
afterEach(() => vi.useRealTimers())

it(`gives nobody the value of another person or day, in ${MORNINGS} mornings`, async () => {
  const wrong: string[] = []
  let taken = 0
  // 200 mornings make 50 weeks of four days; a remainder adds a full week.
  for (let week = 0; week * DAYS < MORNINGS; week++) {
    // Each week has its own seed, so a failing one plays out the same whatever the number of
    // mornings.
    const random = createRandom(`week ${week}`)
    const { int, pick, happens } = random
    vi.useFakeTimers({ now: new Date(2026, 0, 7 * week, 8) })
    const devices = DEVICES.map((traits) => createDevice(`${week} ${traits.devType}`, traits, random))
    // Goes second by second, because `answer` must look for new requests in between.
    const pass = async (seconds: number) => {
      for (let second = 0; second < seconds; second++) {
        for (const device of devices) device.answer()
        await vi.advanceTimersByTimeAsync(SECOND)
      }
    }
    const about = { resident: '', since: 0 }
    let closePage: (() => void) | undefined
    for (let visit = 0; visit < DAYS * RESIDENTS; visit++) {
      if (visit % RESIDENTS === 0) {
        // Nothing measures overnight.
        await pass(60)
        for (const device of devices) device.leave()
        // Visits 0, 6, 12 and 18 start a day, so the division gives whole days.
        vi.setSystemTime(new Date(2026, 0, 7 * week + visit / RESIDENTS, 8, int(0, 59)))
      }
      const resident = `${visit}`.padStart(18, '0')
      // Sometimes the next resident gets the same open page, and a late value of the previous one
      // may still arrive there.
      if (closePage && happens(0.3)) Object.assign(about, { resident, since: Date.now() })
      else {
        closePage?.()
        await pass(int(0, 30))
        Object.assign(about, { resident, since: 0 })
        closePage = await openPage(about, (measured, isOurs) => {
          if (isOurs) taken++
          if (isOurs && measured !== about.resident)
            wrong.push(`week ${week}: ${measured} at ${about.resident}`)
        })
      }
      for (let measurement = int(1, 3); measurement > 0; measurement--) {
        const device = pick(devices.filter(({ isFree }) => isFree()))
        if (happens(0.5)) await device.connect()
        await pass(int(0, 60))
        const seconds = device.measure(resident)
        const goesOn = measurement === 1 && happens(0.3)
        // Stops at least a second early, so the next visit begins while the device still measures
        // this resident.
        await pass(goesOn ? int(1, seconds - 1) : seconds)
        if (goesOn) break
        for (let breaks = happens(0.3) ? 4 : 0; breaks > 0; breaks--) {
          device.leave()
          await pass(int(1, 3))
          await device.connect()
          await pass(int(0, 8))
        }
        if (happens(0.3)) await device.connect()
        await pass(int(2, 20))
        if (happens(0.3)) device.leave()
      }
    }
    closePage?.()
    // The drivers are shared by all weeks. One still connected would make the next week's
    // `connect` return at once.
    for (const device of devices) device.leave()
    vi.useRealTimers()
  }
  expect(wrong).toEqual([])
  // Without this, taking no values at all would pass. Six residents with at least one measurement
  // each make six a morning; half of that must arrive.
  expect(taken).toBeGreaterThan(3 * MORNINGS)
})
