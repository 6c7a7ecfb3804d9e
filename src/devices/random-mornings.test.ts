/** Simulates mornings with random clocks, delays and connections. No resident may get another one's readings. */
import { afterEach, expect, it, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import { stackedPageKey } from '@/navigation/page'
import { installTestPlatform } from '@/platform/testing'
import { createRandom } from '../../sample/data/random'
import { MONITOR_CHANNEL_UUIDS } from './blood-pressure/driver'
import { RECORD_ACCESS_CONTROL_POINT, toFullUuid } from './gatt'
import { devicesByType } from './supported-devices'
import type { ReadingType } from './types'
import { useReadings } from './use-readings'

/** To simulate more mornings, run `MORNINGS=5000 npx vitest run src/devices/random-mornings.test.ts`. */
const MORNINGS = Number(process.env.MORNINGS ?? 200)
/** The same devices are used for several days, so that they also send stored readings of earlier days. */
const DAYS_PER_WEEK = 4
const RESIDENTS_PER_DAY = 6

const SECOND_MS = 1_000
const MINUTE_MS = 60 * SECOND_MS

const lowByte = (value: number) => value & 0xff
/**
 * The year goes low byte first: 2026 is 0x07EA and becomes 234, 7. Months count from 1, and all
 * parts are in local time.
 */
const toClockBytes = (time: number) => {
  const date = new Date(time)
  const year = date.getFullYear()
  const dateBytes = [lowByte(year), year >> 8, date.getMonth() + 1, date.getDate()]
  return [...dateBytes, date.getHours(), date.getMinutes(), date.getSeconds()]
}

const PRESSURE_MONITOR = {
  service: toFullUuid(0x1810),
  characteristic: toFullUuid(0x2a35),
  durationRange: [20, 48],
  // Without a clock, `time` is empty: flag 2 is cleared and the pulse of 70 follows the pressures
  // directly.
  frame: (value: number, time: number[]) =>
    [time.length ? 6 : 4, 130 + value, 0, 80, 0, 100, 0].concat(time, 70, 0),
} as const

/**
 * The frames contain few different values, so that residents often have equal ones. `number` counts a device's
 * measurements. `durationRange` is the shortest and longest duration of a measurement, in seconds.
 */
const DEVICE_TRAITS = [
  { devType: 'Bioland-BPM', ...PRESSURE_MONITOR },
  { devType: 'YUWELL-BPM', ...PRESSURE_MONITOR },
  {
    devType: 'Bioland-IT',
    service: toFullUuid(0x1809),
    characteristic: toFullUuid(0x2a1c),
    durationRange: [5, 8],
    // 109 and 1 are the low bytes of 256 + 109 = 365, and 255 is the exponent -1, so the
    // temperatures start at 36.5.
    frame: (value: number, time: number[]) => [time.length ? 2 : 0, 109 + lowByte(value), 1, 0, 255, ...time],
  },
  {
    devType: 'Bioland-BGM',
    service: toFullUuid(0x1808),
    characteristic: toFullUuid(0x2a18),
    durationRange: [5, 8],
    frame: (value: number, time: number[], number: number) => [
      2,
      lowByte(number),
      number >> 8,
      ...time,
      90 + value,
      0xb0,
      0x11,
    ],
  },
] as const

interface Measurement {
  resident: string
  bytes: number[]
}

type DeviceTraits = (typeof DEVICE_TRAITS)[number]

const { central, navigation } = installTestPlatform()

/** The measurement that a device is just sending. */
let sentMeasurement: Measurement | undefined

/**
 * Adds a simulated device whose clock faults are drawn once and last all week. Its stored
 * measurements survive disconnections and are the source of whatever it sends later.
 */
function createDevice(
  id: string,
  traits: DeviceTraits,
  { int, pick, happens }: ReturnType<typeof createRandom>,
) {
  const isNumbered = traits.devType === 'Bioland-BGM'
  const acceptsRequests = isNumbered || traits.devType === 'YUWELL-BPM'
  const device = central.add(id, id, {
    [traits.service]: {
      [traits.characteristic]: { notify: true },
      ...(acceptsRequests && { [RECORD_ACCESS_CONTROL_POINT.characteristic]: { notify: true, write: true } }),
    },
    ...(traits.devType === 'YUWELL-BPM' && {
      [MONITOR_CHANNEL_UUIDS.service]: { [MONITOR_CHANNEL_UUIDS.notices]: { notify: true } },
    }),
  })
  const { driver } = devicesByType[traits.devType]
  const clockKind = pick(['right', 'wrong', 'still', 'none'])
  // Glucose frames have a fixed place for the time, so a numbered device keeps its clock even if
  // 'none' was picked.
  const isClockless = clockKind === 'none' && !isNumbered
  // A wrong clock is off by at least 20 seconds and at most 100,000, which is more than a day.
  // Other running clocks deviate by two seconds at most.
  const clockError =
    clockKind === 'wrong' ? pick([-1, 1]) * int(20, 10 ** int(2, 5)) * SECOND_MS : int(-2, 2) * SECOND_MS
  const isClockWithoutSeconds = happens(0.3)
  const readClock = () => {
    if (isClockless) return []
    // A still clock gives all measurements the same time, so their times can't tell them apart.
    const time = clockKind === 'still' ? new Date(2000, 0, 1).getTime() : Date.now() + clockError
    return toClockBytes(isClockWithoutSeconds ? time - (time % MINUTE_MS) : time)
  }
  const storedMeasurements: Measurement[] = []
  let measurementEndsAt = 0
  /** Some connections transmit nothing until the application has repeated its subscription. */
  let requiredRestartCount = 0

  // `sentMeasurement` must be set before sending, because the page's callback reads from it whose
  // measurement has arrived. Restarts are compared when the timer fires, so a subscription
  // repeated in the meantime counts.
  function sendAfter(ms: number, measurement?: Measurement): void {
    setTimeout(() => {
      sentMeasurement = measurement
      if (measurement && device.restarts >= requiredRestartCount)
        device.send(traits.characteristic, measurement.bytes)
    }, ms)
  }

  /** Sends stored measurements late, twice or in random order. */
  function sendStoredMeasurements(): void {
    // `slice` copies the list, so shuffling and doubling it leave the stored order intact. Replies
    // rely on the last element being the newest.
    const measurements = storedMeasurements.slice(isClockless ? -1 : -pick([1, 3, 20]))
    if (happens(0.3)) measurements.sort(() => int(-1, 1))
    if (happens(0.3)) measurements.push(...measurements)
    let ms = isClockless ? 200 : int(0, 45) * SECOND_MS
    for (const measurement of measurements) {
      sendAfter(ms, measurement)
      ms += happens(0.2) ? int(0, 30) * SECOND_MS : 200
    }
  }

  let answeredRequestCount = 0
  let handledRestarts = 0
  /** Replies to new requests, and sends stored measurements after a repeated subscription. */
  function answerRequests(): void {
    if (device.restarts > handledRestarts) sendStoredMeasurements()
    handledRestarts = device.restarts
    // Several requests written since the last call get a single reply with the newest measurement,
    // whatever they asked for. If nothing is stored yet, nothing is sent.
    if (device.written.length > answeredRequestCount)
      sendAfter(pick([100, 500, 9_000]), storedMeasurements.at(-1))
    answeredRequestCount = device.written.length
  }

  return {
    traits,
    answer: answerRequests,
    async connect(): Promise<void> {
      if (driver.isConnected()) return
      device.isOn = true
      // Counts from the restarts so far: after 2 restarts, a silent connection stays silent until
      // the third.
      requiredRestartCount = device.restarts + (traits.devType === 'YUWELL-BPM' && happens(0.3) ? 1 : 0)
      const isConnected = driver.connect(id)
      // The clock is advanced before the result is awaited. Timers are fake, so awaiting first
      // would hang if connecting depends on one.
      await vi.advanceTimersByTimeAsync(2 * SECOND_MS)
      if ((await isConnected) && !isNumbered) sendStoredMeasurements()
    },
    leave: () => device.switchOff(),
    isFree: () => Date.now() >= measurementEndsAt,
    /** Returns the duration in seconds. */
    measure(resident: string): number {
      const [least, most] = traits.durationRange
      const seconds = int(least, most)
      measurementEndsAt = Date.now() + seconds * SECOND_MS
      const reportStart = () => device.send(MONITOR_CHANNEL_UUIDS.notices, [5])
      reportStart()
      if (happens(0.1)) setTimeout(reportStart, int(0, seconds) * SECOND_MS)
      setTimeout(() => {
        // The clock is read when the measurement ends, not when it starts. The number is taken
        // before storing, so it starts at 1.
        const bytes = traits.frame(int(0, 2), readClock(), storedMeasurements.length + 1)
        storedMeasurements.push({ resident, bytes: [...bytes] })
        // The result is already stored here, so a disconnected device can send it after a later
        // connection. Numbered devices wait for a request.
        if (!driver.isConnected() || isNumbered) return
        sendAfter(int(0, 2) * SECOND_MS, storedMeasurements.at(-1))
        // A late repeat may arrive when the next resident's page is already open.
        if (happens(0.1)) sendAfter(int(0, isClockless ? 20 : 100) * SECOND_MS, storedMeasurements.at(-1))
      }, seconds * SECOND_MS)
      return seconds
    },
  }
}

/** The resident whom a page is about, and since when. */
interface PageResident {
  resident: string
  since: number
}

/**
 * Runs `useReadings` without rendering a component: the app context provides the page, and the
 * effect scope collects the effects. The returned function stops them.
 */
async function openPage(
  pageResident: PageResident,
  onReading: (resident: string, isFromResident: boolean) => void,
) {
  await navigation.open('/page')
  const page = { ...navigation.stack.at(-1)!, component: {}, hooks: [] }
  const scope = effectScope()
  const devTypes = DEVICE_TRAITS.map(({ devType }): ReadingType => devType)
  createApp({})
    .provide(stackedPageKey, page)
    .runWithContext(() =>
      scope.run(() =>
        useReadings(devTypes, (_, isFromResident) => onReading(sentMeasurement!.resident, isFromResident), {
          // Getters let a page that stays open move on to the next resident when `pageResident` is
          // changed.
          resident: () => pageResident.resident,
          since: () => pageResident.since,
        }),
      ),
    )
  return () => scope.stop()
}

// A failing test doesn't reach its own reset of the timers.
afterEach(() => vi.useRealTimers())

it(`assigns no reading to another resident or day in ${MORNINGS} simulated mornings`, async () => {
  const wrongReadings: string[] = []
  let certainCount = 0
  // Whole weeks are simulated, so 10 mornings become 3 weeks with 12 mornings.
  for (let week = 0; week * DAYS_PER_WEEK < MORNINGS; week++) {
    const random = createRandom(`week ${week}`)
    const { int, pick, happens } = random
    // `Date` carries excess days over: week 5 starts on January 35, which is February 4.
    vi.useFakeTimers({ now: new Date(2026, 0, 7 * week, 8) })
    const devices = DEVICE_TRAITS.map((traits) => createDevice(`${week} ${traits.devType}`, traits, random))
    // Devices answer once before each simulated second, so requests made during a second are
    // noticed at the start of the next.
    const passSeconds = async (seconds: number) => {
      for (let second = 0; second < seconds; second++) {
        for (const device of devices) device.answer()
        await vi.advanceTimersByTimeAsync(SECOND_MS)
      }
    }
    // The open page's getters and callback share this object, so it must be changed in place, not
    // replaced.
    const pageResident = { resident: '', since: 0 }
    let closePage: (() => void) | undefined
    for (let visit = 0; visit < DAYS_PER_WEEK * RESIDENTS_PER_DAY; visit++) {
      if (visit % RESIDENTS_PER_DAY === 0) {
        // Lets the last measurements end before the night.
        await passSeconds(60)
        for (const device of devices) device.leave()
        // Moves the clock to the next morning without running timers. Visits 0, 6, 12 and 18 begin
        // days 0 to 3.
        vi.setSystemTime(new Date(2026, 0, 7 * week + visit / RESIDENTS_PER_DAY, 8, int(0, 59)))
      }
      const resident = `${visit}`.padStart(18, '0')
      // Sometimes the page stays open for the next resident, and `since` then marks the handover.
      // A new page starts with 0 instead.
      if (closePage && happens(0.3)) Object.assign(pageResident, { resident, since: Date.now() })
      else {
        closePage?.()
        await passSeconds(int(0, 30))
        Object.assign(pageResident, { resident, since: 0 })
        closePage = await openPage(pageResident, (measuredResident, isFromResident) => {
          if (isFromResident) certainCount++
          // Readings not marked as the resident's may belong to anyone. Only a wrong claim counts
          // as an error.
          if (isFromResident && measuredResident !== pageResident.resident)
            wrongReadings.push(`week ${week}: ${measuredResident} at ${pageResident.resident}`)
        })
      }
      for (let measurement = int(1, 3); measurement > 0; measurement--) {
        // A measurement outlasts a page that was closed early, so its device may still be busy
        // during the next visit.
        const device = pick(devices.filter(({ isFree }) => isFree()))
        if (happens(0.5)) await device.connect()
        await passSeconds(int(0, 60))
        const seconds = device.measure(resident)
        // Only a visit's last measurement can be abandoned. Its result then arrives after the
        // resident has left.
        const isPageClosedEarly = measurement === 1 && happens(0.3)
        await passSeconds(isPageClosedEarly ? int(1, seconds - 1) : seconds)
        if (isPageClosedEarly) break
        // Four quick reconnections make the device send its stored measurements again and again.
        for (let interruptions = happens(0.3) ? 4 : 0; interruptions > 0; interruptions--) {
          device.leave()
          await passSeconds(int(1, 3))
          await device.connect()
          await passSeconds(int(0, 8))
        }
        // A device that measured while disconnected can deliver its result now.
        if (happens(0.3)) await device.connect()
        await passSeconds(int(2, 20))
        if (happens(0.3)) device.leave()
      }
    }
    closePage?.()
    for (const device of devices) device.leave()
    vi.useRealTimers()
  }
  expect(wrongReadings).toEqual([])
  // Without this, marking every reading as uncertain would pass. 200 mornings need more than 600
  // certain readings.
  expect(certainCount).toBeGreaterThan(3 * MORNINGS)
})
