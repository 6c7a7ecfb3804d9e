/*
 * Tests the application's device handling against a scripted Bluetooth central: connecting,
 * searching and binding, and whether a reading reaches the page on top as certainly the resident's
 * or as one the doctor must decide about. Before each test the modules are loaded anew under a
 * fake clock, and one monitor with the ID `a` is added. A typical test stores a binding, calls
 * `startDevices`, opens a page and then alternates between letting time pass and having the
 * scripted device send bytes. The order and the number of seconds are part of what is tested,
 * because many decisions depend on how long ago a page was opened, a connection was made or a
 * measurement began.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import type { ScriptedCentral, ScriptedDevice } from '@/platform/testing-bluetooth'
import { RECORD_ACCESS_CONTROL_POINT, toFullUuid } from './gatt'
import type { ConnectableDeviceType, CopdLungFunctionRecord, DeviceReading, DeviceType } from './types'

const PRESSURE_UUID = toFullUuid(0x2a35)
/**
 * Several tests find the characteristic that reports the start of a measurement as the second key
 * of the 0xfe60 service, so its two entries must keep their order. The first test expects the byte
 * 88 as the battery level.
 */
const monitorServices = {
  [toFullUuid(0x1810)]: {
    [PRESSURE_UUID]: { notify: true },
    [RECORD_ACCESS_CONTROL_POINT.characteristic]: { write: true, notify: true },
  },
  [toFullUuid(0x180f)]: { [toFullUuid(0x2a19)]: { read: [88] } },
  [toFullUuid(0xfe60)]: {
    '02feff01-6000-1000-8000-000000000000': { write: true },
    '02feff02-6000-1000-8000-000000000000': { notify: true },
  },
}
/** 132/84 mmHg and a pulse of 71, without a time. */
const NEW_MEASUREMENT = [0x04, 132, 0, 84, 0, 100, 0, 71, 0]
/** The same values with a time: 1 May 2026, 8:30. */
const STORED_MEASUREMENT = [0x06, 132, 0, 84, 0, 100, 0, 0xea, 0x07, 5, 1, 8, 30, 0, 71, 0]

/** Loads the application's modules anew for each test, because they keep state. */
async function startApplication() {
  // Empties the module cache, so the dynamic imports below create new instances. A test that later
  // imports a driver itself gets the same instance as the application, because nothing resets the
  // cache again until the next test.
  vi.resetModules()
  const { installTestPlatform } = await import('@/platform/testing')
  // Installed before the remaining modules are imported, so that anything they take from the
  // platform while loading already comes from the test platform.
  const { central, navigation } = installTestPlatform()
  const [
    { platform },
    bindings,
    bindList,
    { devicesByType },
    { useLungTests, useReadings },
    { stackedPageKey },
    { startDevices },
  ] = await Promise.all([
    import('@/platform'),
    import('./binding'),
    import('./bind-list'),
    import('./supported-devices'),
    import('./use-readings'),
    import('@/navigation/page'),
    import('./start'),
  ])
  /** Readings that certainly belong to the page's resident, and those about which the doctor must decide. */
  const certainReadings: DeviceReading[] = []
  const doubtfulReadings: DeviceReading[] = []

  /** Opens a page and returns the function that closes it. */
  async function openPageWith(setup: () => void) {
    await navigation.open('/page')
    // The entry that `open` has just put on top of the stack. A copy of it is provided to the
    // setup function, which is how `useReadings` and `useLungTests` can tell which page they
    // belong to.
    const page = { ...navigation.stack.at(-1)!, component: {}, hooks: [] }
    // Stands in for a mounted component: the effects and cleanup callbacks that `setup` registers
    // are collected here, and `runWithContext` makes `inject` find the page although no component
    // exists.
    const scope = effectScope()
    createApp({})
      .provide(stackedPageKey, page)
      .runWithContext(() => scope.run(setup))
    // Closing ends only the scope. Nothing here takes the page off the navigation stack, so tests
    // open another page on top when they need a different one.
    return () => scope.stop()
  }

  /** Opens a page that receives readings. */
  function openPage(devTypes: DeviceReading['devType'][], certNumId = '') {
    // With `since` fixed at 0, the tests that use this helper differ only in the resident's
    // number, the device types and the timing.
    const pageResident = { resident: () => certNumId, since: () => 0 }
    const onReading = (reading: DeviceReading, isFromResident: boolean) =>
      (isFromResident ? certainReadings : doubtfulReadings).push(reading)
    return openPageWith(() => useReadings(devTypes, onReading, pageResident))
  }

  // Reads the state anew at each call, so a test can call it before and after an event and
  // compare.
  const getUi = (devType: ConnectableDeviceType) => devicesByType[devType].driver.connectionState.getUI()
  return {
    platform,
    central,
    ...bindings,
    ...bindList,
    devicesByType,
    startDevices,
    openPage,
    openPageWith,
    useLungTests,
    certainReadings,
    doubtfulReadings,
    getUi,
  }
}

/**
 * Replaced before each test. The helpers below read these variables when they are called, so they
 * never hold on to the application of an earlier test.
 */
let app: Awaited<ReturnType<typeof startApplication>>
let central: ScriptedCentral
let monitor: ScriptedDevice

/**
 * The asynchronous variant also lets promise callbacks run between timers. With the synchronous
 * one, code that awaits a reply and then starts its next timer would not get any further.
 */
const passSeconds = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1_000)
/**
 * Writes the binding directly, without the browser's device chooser. The type isn't checked
 * against the device's name here, which some tests use to bind a device under a type that it
 * doesn't fit.
 */
const storeBinding = (devType: DeviceType, { id, name }: ScriptedDevice) =>
  app.setBoundDevice(devType, { id, name })

beforeEach(async () => {
  // Must precede the loading of the modules, so that their timers are fake and they see 8:59 as
  // the time at which the application started. Month 4 is May, because months count from 0.
  vi.useFakeTimers({ now: new Date(2026, 4, 1, 8, 59) })
  app = await startApplication()
  // The application starts a minute earlier, because measurements from before its start may belong to anybody.
  vi.setSystemTime(new Date(2026, 4, 1, 9))
  central = app.central
  monitor = central.add('a', 'YE666', monitorServices)
})
// Also discards the fake timers that are still pending, so a search that a test left running can't
// continue in the next test.
afterEach(() => vi.useRealTimers())

it('connects the bound monitor at the start, and again after it was switched off and on', async () => {
  storeBinding('YUWELL-BPM', monitor)
  app.startDevices()
  await passSeconds(10)
  expect(app.getUi('YUWELL-BPM')).toEqual({ state: 'connected', text: '已连接', retryMode: false })
  expect(app.devicesByType['YUWELL-BPM'].driver.getState().battery).toBe(88)

  monitor.switchOff()
  // No time passes between switching off and this check, so the disconnection itself must change
  // the state, not a later poll.
  expect(app.getUi('YUWELL-BPM')).toMatchObject({ state: 'reconnecting', text: '设备已断开，正在重连…' })
  // Long enough for the first attempts to reconnect to be given up. The 60 seconds after the
  // monitor is switched on again must then contain the next attempt.
  await passSeconds(30)
  expect(app.getUi('YUWELL-BPM')).toMatchObject({ state: 'disconnected' })
  monitor.isOn = true
  await passSeconds(60)
  expect(app.getUi('YUWELL-BPM').state).toBe('connected')
})

it('prefers the bound monitor, and binds another one of its brand only if the bound one is switched off', async () => {
  const secondMonitor = central.add('b', 'YE666', monitorServices)
  storeBinding('YUWELL-BPM', secondMonitor)
  // Gives the bound monitor a title of its own, so that the end of the test can tell whether the
  // title stays with the device or with the type.
  app.renameBoundDevice('YUWELL-BPM', '二组血压计')
  app.startDevices()
  await passSeconds(10)
  expect(central.connects).toEqual(['b'])

  secondMonitor.switchOff()
  await passSeconds(20)
  expect(app.devicesByType['YUWELL-BPM'].driver.getState()).toMatchObject({ deviceId: 'a', subscribed: true })
  // The replacement gets the default title, because the doctor chose the other one for a monitor
  // that is no longer bound.
  expect(app.findBoundDevice('YUWELL-BPM')).toMatchObject({ bleMac: 'a', title: '鱼跃血压计' })
})

it('doesn’t replace the bound device with one that the doctor has unbound', async () => {
  app.startDevices()
  const secondMonitor = central.add('b', 'YE666', monitorServices)
  // The first round binds `a`, the second unbinds it and binds `b`. After that, `a` is still
  // switched on and has the right name, so only the doctor's decision speaks against it.
  for (const device of [monitor, secondMonitor]) {
    app.unbindDevice('YUWELL-BPM')
    central.choice = device
    app.bindDevice((await app.askForDevice('YUWELL-BPM'))!)
    await passSeconds(10)
  }
  secondMonitor.switchOff()
  await passSeconds(60)
  // Attempts to reach `b` may be in the list too, so only those for `a` are counted: the one from
  // the first round.
  expect(central.connects.filter((id) => id === 'a')).toHaveLength(1)
  expect(app.findBoundDevice('YUWELL-BPM')?.bleMac).toBe('b')
})

it('binds each monitor under the type that its name shows, and disconnects it when it is unbound', async () => {
  // The spaces around the name are deliberate: the row expected below contains it without them.
  const otherMonitor = central.add('c', ' Bioland-BPM ', monitorServices)
  app.startDevices()
  central.choice = monitor
  // The doctor asks for one type but selects a monitor of the other. The result follows the name
  // of the selected device, and the second selection below does the same the other way round.
  const foundDevice = await app.askForDevice('Bioland-BPM')
  expect(foundDevice).toEqual({
    bleMac: 'a',
    devType: 'YUWELL-BPM',
    title: '鱼跃血压计',
    broadcastName: 'YE666',
  })
  app.bindDevice(foundDevice!)
  central.choice = otherMonitor
  app.bindDevice((await app.askForDevice('YUWELL-BPM'))!)
  await passSeconds(10)
  // The list also has rows for types without a bound device, and their `bleMac` is empty. The
  // remaining rows are in the list's own order, not in the order of binding: `YE666` was bound
  // first but comes second.
  const boundRows = app.readBindList().filter(({ bleMac }) => bleMac)
  expect(boundRows.map(({ devType, name }) => [devType, name])).toEqual([
    ['Bioland-BPM', 'Bioland-BPM'],
    ['YUWELL-BPM', 'YE666'],
  ])
  expect([app.getUi('Bioland-BPM').state, app.getUi('YUWELL-BPM').state]).toEqual(['connected', 'connected'])

  app.unbindDevice('YUWELL-BPM')
  // Gives the automatic reconnection time to act. The monitor is still on, so a search that had
  // survived the unbinding would connect it again.
  await passSeconds(60)
  expect(app.getUi('YUWELL-BPM')).toEqual({ state: 'unbound', text: '未绑定设备', retryMode: false })
  expect(app.devicesByType['YUWELL-BPM'].driver.isConnected()).toBe(false)
})

it('stops searching for a device when another one is bound', async () => {
  monitor.isOn = false
  storeBinding('YUWELL-BPM', monitor)
  app.startDevices()
  await passSeconds(4)
  central.choice = central.add('b', 'YE666', monitorServices)
  app.bindDevice((await app.askForDevice('YUWELL-BPM'))!)
  // The device that was being searched for appears only now, after another one was bound. If the
  // old search were still running, `a` would show up among the connections.
  monitor.isOn = true
  await passSeconds(2)
  expect(central.connects).toEqual(['b'])
  expect(app.getUi('YUWELL-BPM').state).toBe('connected')
})

const NOTIFY = { notify: true }
const WRITE = { write: true }
/**
 * Three UUIDs that differ in one digit only. The type checker can't know that `map` returns three
 * entries, hence the `!` where they are used.
 */
const [STREAM_SERVICE, STREAM_REQUESTS, STREAM_VALUES] = [1, 2, 3].map(
  (n) => `6e40000${n}-b5a3-f393-e0a9-e50e24dcca9e`,
)

// Each row holds a type, the services of its device, the characteristic that sends, the bytes, a
// part of the expected reading, and the requests that the application must have written. For the
// thermometer, 109 + 1 × 256 = 365 and the exponent 255 means −1, which gives 36.5. For the
// scales, 16 + 54 × 256 = 13840 steps of 0.005 kg give 69.2.
it.each([
  [
    'Bioland-BPM',
    { [toFullUuid(0x1810)]: { [PRESSURE_UUID]: NOTIFY } },
    PRESSURE_UUID,
    NEW_MEASUREMENT,
    { highPressure: 132 },
    [],
  ],
  [
    'Bioland-IT',
    { [toFullUuid(0x1809)]: { [toFullUuid(0x2a1c)]: NOTIFY } },
    toFullUuid(0x2a1c),
    [0, 109, 1, 0, 255],
    { value: 36.5 },
    [],
  ],
  [
    'SH',
    { [toFullUuid(0x181d)]: { [toFullUuid(0x2a9d)]: NOTIFY } },
    toFullUuid(0x2a9d),
    [0, 16, 54],
    { weight: 69.2 },
    [],
  ],
  [
    'PULSE-OXIMETER',
    { [STREAM_SERVICE!]: { [STREAM_REQUESTS!]: WRITE, [STREAM_VALUES!]: NOTIFY } },
    STREAM_VALUES!,
    [0xaa, 0x55, 1, 6, 1, 98, 72, 0, 13, 0],
    { spo2: 98, pr: 72, pi: 1.3 },
    [[0xaa, 0x55, 1, 2, 1, 0]],
  ],
] as const)(
  'passes the readings of %s to the page',
  async (devType, services, characteristic, bytes, values, expectedRequests) => {
    const device = central.add('d', 'device', services)
    storeBinding(devType, device)
    app.startDevices()
    await app.openPage([devType])
    await passSeconds(25)
    device.send(characteristic, bytes)
    // Comparing with an array of one entry also checks that the reading arrived exactly once.
    expect(app.certainReadings).toMatchObject([{ devType, deviceId: 'd', ...values }])
    // The whole list is compared, so an unexpected request fails the test just like a missing one.
    // Only the oximeter needs a request here.
    expect(device.written.map(({ bytes }) => bytes)).toEqual(expectedRequests)
  },
)

it('keeps equal readings of a thermometer whose clock was never set, because they may be from two residents', async () => {
  const device = central.add('d', 'device', { [toFullUuid(0x1809)]: { [toFullUuid(0x2a1c)]: NOTIFY } })
  // The bytes after the temperature say 1 January 2000, 0:00 (0x07d0 = 2000), and they are the
  // same at each call, as from a clock that isn't set.
  const sendReading = () => device.send(toFullUuid(0x2a1c), [2, 109, 1, 0, 255, 0xd0, 0x07, 1, 1, 0, 0, 0])
  storeBinding('Bioland-IT', device)
  app.startDevices()
  const closePage = await app.openPage(['Bioland-IT'])
  await passSeconds(3)
  sendReading()
  closePage()
  await app.openPage(['Bioland-IT'])
  await passSeconds(300)
  sendReading()
  // Both readings must arrive although their bytes are equal. Usually equal bytes mean a
  // repetition, but a time of 0 can't prove that. For the same reason neither of them may count as
  // certain.
  expect(app.doubtfulReadings).toMatchObject(Array(2).fill({ value: 36.5, measuredAt: 0 }))
})

it('asks the doctor about a second equal reading in the same minute if the device’s clock has no seconds', async () => {
  const device = central.add('d', 'device', { [toFullUuid(0x1809)]: { [toFullUuid(0x2a1c)]: NOTIFY } })
  // `value` is the low byte of the temperature in tenths: 256 + 109 = 365, so 36.5. The seconds
  // are always 0, which is how the application can notice that the clock has none.
  const sendReading = (value: number, minute: number) =>
    device.send(toFullUuid(0x2a1c), [2, value, 1, 0, 255, 0xea, 0x07, 5, 1, 9, minute, 0])
  storeBinding('Bioland-IT', device)
  app.startDevices()
  const closePage = await app.openPage(['Bioland-IT'])
  await passSeconds(3)
  // `entries` yields the index first, so the minutes 0, 1 and 2 get the values 112, 111 and 110.
  // Together with the next reading, four different minutes have been reported with 0 seconds.
  for (const [minute, value] of [112, 111, 110].entries()) {
    sendReading(value, minute)
    await passSeconds(60)
  }
  sendReading(109, 3)
  expect(app.certainReadings.at(-1)).toMatchObject({ value: 36.5 })
  closePage()
  await app.openPage(['Bioland-IT'])
  const countBefore = app.doubtfulReadings.length
  // The same bytes directly after the first time are taken as a repetition, even on a new page,
  // and reach neither list.
  sendReading(109, 3)
  expect(app.doubtfulReadings).toHaveLength(countBefore)
  // The clock now shows 9:03:23, still within the minute of the last reading. The resident may
  // have measured again with the same result, so the equal bytes can't be dropped any more, but
  // they aren't certain either.
  await passSeconds(20)
  sendReading(109, 3)
  expect(app.doubtfulReadings.slice(countBefore)).toMatchObject([{ value: 36.5 }])
})

it('keeps asking a connected glucose meter for its last record, and recognises a new one', async () => {
  const GLUCOSE_UUID = toFullUuid(0x2a18)
  const services = {
    [GLUCOSE_UUID]: NOTIFY,
    [RECORD_ACCESS_CONTROL_POINT.characteristic]: { ...NOTIFY, ...WRITE },
  }
  const meter = central.add('d', 'meter', { [toFullUuid(0x1808)]: services })
  /** The meter's clock is half an hour slow. */
  const sendRecord = (number: number, minute: number, value: number) =>
    meter.send(GLUCOSE_UUID, [2, number, 0, 0xea, 0x07, 5, 1, 8, minute, 5, value, 0xb0, 0x11])
  storeBinding('Bioland-BGM', meter)
  app.startDevices()
  await app.openPage(['Bioland-BGM'])
  await passSeconds(5)
  // The first record after connecting may have been stored before, so it is doubtful. The value is
  // in mg/dL: 200 / 18 is about 11.1 mmol/L, and 100 / 18 below about 5.6.
  sendRecord(7, 29, 200)
  expect(app.doubtfulReadings).toMatchObject([{ value: 11.1 }])
  await passSeconds(10)
  // The meter answers the repeated request with the record it has already sent. This must not
  // produce a second reading.
  sendRecord(7, 29, 200)
  await passSeconds(10)
  // Both the number and the time have advanced compared with record 7. That makes it new, although
  // the meter's clock still lies half an hour before the opening of the page.
  sendRecord(8, 30, 100)
  expect([app.doubtfulReadings.length, app.certainReadings]).toMatchObject([1, [{ value: 5.6 }]])
  // One request for the last record after connecting and two more while the test waits, in 25
  // seconds altogether.
  expect(meter.written.map(({ bytes }) => bytes)).toEqual(Array(3).fill(RECORD_ACCESS_CONTROL_POINT.last))
})

it('replies to the spirometer, assembles its lines and recognises new tests', async () => {
  const [valuesUuid, repliesUuid] = [toFullUuid(0xfff4), toFullUuid(0xfff3)]
  const device = central.add('d', 'A123456789', {
    [toFullUuid(0xfff0)]: { [valuesUuid]: NOTIFY, [repliesUuid]: WRITE },
  })
  const { copd } = await import('./spirometer/driver')
  const records: CopdLungFunctionRecord[] = []
  app.platform.events.on('copdRecord', (record) => records.push(record))
  // Not awaited, because the fake clock moves only in the next line.
  void copd.connect(device.id, device.name)
  await passSeconds(5)
  const sendText = (text: string) => device.send(valuesUuid, [...new TextEncoder().encode(text)])
  sendText('#db_sk_report_info_b1,1,da\r\n')
  expect(String.fromCharCode(...device.written[0]!.bytes)).toBe(
    '#db_sk_report_info_b1,0b1,A123456789,B8.01,1,11,1,0,0,0,0,da',
  )
  // The message was only a request, without values.
  expect(records).toEqual([])

  const testLine = '#db_ax_fvc,1,412,3.02,3.50,da\r\n'
  // Right after connecting, the spirometer sends its last test.
  sendText(testLine.replace('412', '300'))
  await passSeconds(20)
  // The first chunk is a line that breaks off. The second starts a new line, so the broken one
  // must be discarded instead of being joined with it. The third continues the new line in the
  // middle of a number.
  for (const chunk of ['#db_ax_fvc,1,300,2.', '#db_ax_fvc,1,412,3.0', '2,3.5']) sendText(chunk)
  // A binary packet between two pieces of a text line. It yields a record with the heart rate 72
  // at once and must not disturb the unfinished line, which the next chunk completes.
  device.send(valuesUuid, [0, 72, 98, 16, 1, 109])
  sendText('0,da\r\n')
  // The line with 412 repeats the test that was just assembled, so it adds no record; the one with
  // 420 does. A minute later the same line with 412 counts as another test.
  sendText(testLine + testLine.replace('412', '420'))
  await passSeconds(60)
  // The line with 300 equals the test that was sent right after connecting. It is recorded again,
  // but not as a new test.
  sendText(testLine + testLine.replace('412', '300'))
  expect(records.map(({ pef, fev1, heartRate, isNewTest }) => [pef, fev1, heartRate, isNewTest])).toEqual([
    [300, 3.02, null, false],
    [null, null, 72, false],
    [412, 3.02, null, true],
    [420, 3.02, null, true],
    // A second test with the same result.
    [412, 3.02, null, true],
    [300, 3.02, null, false],
  ])
  // Sends 60 packets on top of the six records above, more than the history keeps.
  for (let rate = 60; rate < 120; rate++) device.send(valuesUuid, [0, rate, 98, 16, 1, 109])
  expect(copd.getDataHistory()).toHaveLength(50)
})

it('reports the state of measurements, also of those that the application starts', async () => {
  const { bp } = await import('./blood-pressure/driver')
  const noticesUuid = Object.keys(monitorServices[toFullUuid(0xfe60)]!)[1]!
  // Nothing is connected yet, so the command must fail at once instead of waiting for a device.
  await expect(bp.startMeasure()).rejects.toThrow('设备未连接')
  void bp.connect(monitor.id)
  await passSeconds(5)
  await bp.startMeasure()
  // The command has been sent, but the monitor hasn't confirmed it. `cmdState` follows the command
  // and `runningState` the monitor, so they differ until the notice below arrives. A second
  // command is refused in the meantime.
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'standby', cmdState: 'pending' })
  await expect(bp.startMeasure()).rejects.toThrow('正在等待设备开始测量')
  monitor.send(noticesUuid, [5])
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'measuring', cmdState: 'ok', cmdMsg: '' })
  // The last byte is the error number that appears again in `errTag`.
  monitor.send(noticesUuid, [1, 0, 0, 5])
  expect(bp.getDeviceInfo()).toMatchObject({
    runningState: 'failed',
    cmdMsg: '测量异常：袖带绑法不对或漏气',
    errTag: 'error-5',
  })
  // A measurement starts but no result follows. After 46 seconds it must have been given up.
  monitor.send(noticesUuid, [5])
  await passSeconds(46)
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'failed', cmdMsg: '测量未完成：未收到测量数据' })
  // A result that arrives after the measurement was given up still counts and replaces the
  // failure.
  monitor.send(PRESSURE_UUID, NEW_MEASUREMENT)
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'measured', cmdState: 'ok', cmdMsg: '' })
  await passSeconds(9)
  expect(bp.getDeviceInfo().runningState).toBe('standby')
  // Each value is 0x07ff, which stands for "not a number" in this format. The message is valid but
  // contains no pressure, so it ends as a failure and not as a reading.
  monitor.send(PRESSURE_UUID, [0, 0xff, 7, 0xff, 7, 0xff, 7])
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'failed', cmdMsg: '没有测得血压' })
  await passSeconds(11)
  await bp.startMeasure()
  // This time the monitor never confirms the command. Only the command times out: no measurement
  // was seen, so `runningState` stays at `standby`.
  await passSeconds(21)
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'standby', cmdState: 'timeout' })
})

it('passes a measurement to the page on top, even after the connection was lost', async () => {
  storeBinding('YUWELL-BPM', monitor)
  app.startDevices()
  await app.openPage(['YUWELL-BPM'])
  await passSeconds(20)
  // Switching off breaks the connection, and switching on directly afterwards makes the monitor
  // available again, as after a short loss of signal. The page must receive the reading through
  // the new connection.
  monitor.switchOff()
  monitor.isOn = true
  await passSeconds(20)
  monitor.send(PRESSURE_UUID, NEW_MEASUREMENT)
  expect(app.certainReadings).toMatchObject([
    { devType: 'YUWELL-BPM', name: 'YE666', highPressure: 132, lowPressure: 84, heart: 71, issues: [] },
  ])

  // The first page hasn't been closed and lies underneath. The one on top wants only the
  // thermometer, so the measurement must reach neither of them.
  await app.openPage(['Bioland-IT'])
  monitor.send(PRESSURE_UUID, NEW_MEASUREMENT)
  expect(app.certainReadings).toHaveLength(1)
})

it('asks the doctor about a reading that may be from before the page was opened', async () => {
  storeBinding('YUWELL-BPM', monitor)
  app.startDevices()
  await app.openPage(['YUWELL-BPM'])
  await passSeconds(3)
  monitor.send(PRESSURE_UUID, STORED_MEASUREMENT)
  expect(app.doubtfulReadings).toMatchObject([{ measuredAt: new Date(2026, 4, 1, 8, 30).getTime() }])
  // By now, the monitor has sent all its stored readings. So this one is new, although the clock is wrong.
  await passSeconds(70)
  // Index 12 is the minute, so this is a different reading, from 8:31. `with` returns a copy and
  // leaves the shared constant unchanged.
  monitor.send(PRESSURE_UUID, STORED_MEASUREMENT.with(12, 31))
  expect(app.certainReadings).toHaveLength(1)
  // A repeated reading is ignored, because the doctor may have corrected it.
  monitor.send(PRESSURE_UUID, STORED_MEASUREMENT.with(12, 31))
  expect([app.certainReadings.length, app.doubtfulReadings.length]).toEqual([1, 1])
})

/** Connects the monitor, which then reports that a measurement has started. */
async function beginMeasurement(): Promise<void> {
  const noticesUuid = Object.keys(monitorServices[toFullUuid(0xfe60)]!)[1]!
  storeBinding('YUWELL-BPM', monitor)
  app.startDevices()
  await app.openPage(['YUWELL-BPM'])
  // The connection and the subscriptions must be in place before the monitor sends its notice.
  await passSeconds(5)
  monitor.send(noticesUuid, [5])
}

it('requests the result of a measurement during which the connection was lost, as soon as it must have ended', async () => {
  await beginMeasurement()
  const reconnect = async () => {
    monitor.switchOff()
    monitor.isOn = true
    await passSeconds(10)
  }
  await reconnect()
  // Now 40 seconds have passed since the measurement began, 10 of them in `reconnect`. It may
  // still be running, so nothing may have been requested yet. Twelve seconds later, at 52, the
  // request must have been written.
  await passSeconds(30)
  expect(monitor.written).toEqual([])
  await passSeconds(12)
  expect(monitor.written).toMatchObject([{ bytes: RECORD_ACCESS_CONTROL_POINT.last }])
  monitor.send(PRESSURE_UUID, STORED_MEASUREMENT)
  expect(app.doubtfulReadings).toMatchObject([{ highPressure: 132 }])
  // The result has arrived, so losing the connection once more must not lead to a second request.
  await reconnect()
  await passSeconds(60)
  expect(monitor.written).toHaveLength(1)
})

it('doesn’t mistake a stored reading for the result of the running measurement', async () => {
  await beginMeasurement()
  await passSeconds(22)
  // The monitor sends an old record 22 seconds into the measurement. Its time, 8:30, shows that it
  // isn't the result, so it goes to the doctor and the measurement stays open for the reading that
  // follows.
  monitor.send(PRESSURE_UUID, STORED_MEASUREMENT)
  await passSeconds(10)
  monitor.send(PRESSURE_UUID, NEW_MEASUREMENT)
  expect([app.certainReadings.length, app.doubtfulReadings.length]).toEqual([1, 1])
})

it('asks the doctor about a reading from a monitor whose clock was never set', async () => {
  storeBinding('YUWELL-BPM', monitor)
  app.startDevices()
  await app.openPage(['YUWELL-BPM'])
  await passSeconds(20)
  // Sets the seven bytes of the time, from index 7 to 13, to 0 in a copy. The values before and
  // after them stay valid.
  monitor.send(PRESSURE_UUID, [...STORED_MEASUREMENT].fill(0, 7, 14))
  expect(app.certainReadings).toEqual([])
  expect(app.doubtfulReadings).toMatchObject([{ measuredAt: 0 }])
})

// The previous page is opened with the same number as the second row but with a capital X, so
// upper and lower case must not make a difference.
it.each([
  ['another resident', '510100195001011234', 1],
  ['the same resident', '51010019500101123x', 2],
])(
  'uses a measurement that began on the previous page only if that was about the same resident: %s',
  async (_, certNumId, certainCount) => {
    const noticesUuid = Object.keys(monitorServices[toFullUuid(0xfe60)]!)[1]!
    storeBinding('YUWELL-BPM', monitor)
    app.startDevices()
    const closePage = await app.openPage(['YUWELL-BPM'], '51010019500101123X')
    await passSeconds(5)
    monitor.send(noticesUuid, [5])
    await passSeconds(5)
    closePage()
    await app.openPage(['YUWELL-BPM'], certNumId)
    await passSeconds(20)
    monitor.send(PRESSURE_UUID, NEW_MEASUREMENT)
    // This second measurement begins on the current page and is certain in both rows. The first
    // began on the previous page, so it adds to the count only for the same resident.
    monitor.send(noticesUuid, [5])
    await passSeconds(30)
    monitor.send(PRESSURE_UUID, NEW_MEASUREMENT)
    expect(app.certainReadings).toHaveLength(certainCount)
  },
)

it('asks the doctor about a measurement that may have begun before the application was opened', async () => {
  await app.openPage(['YUWELL-BPM'])
  // Emits the event directly, without a device, because the test needs to choose the start of the
  // measurement freely.
  const emitReading = (startedAt: number) => {
    const device = { devType: 'YUWELL-BPM', deviceId: 'a', name: 'YE666' } as const
    const times = { startedAt, measuredAt: Date.now() }
    const data = { ...device, highPressure: 132, lowPressure: 84, issues: [], ...times }
    app.platform.events.emit('getBleValue', { data })
  }
  // One minute before the modules were loaded at 8:59. Nobody can tell which resident was being
  // measured then.
  emitReading(new Date(2026, 4, 1, 8, 58).getTime())
  expect([app.certainReadings.length, app.doubtfulReadings.length]).toEqual([0, 1])
})

it('asks about a measurement that began while no page was open, unless it ended on the current page', async () => {
  const closePage = await app.openPage(['YUWELL-BPM'], 'A')
  await passSeconds(60)
  closePage()
  await passSeconds(10)
  // The first page closed at 9:01:00. This measurement lasts from 9:01:10 to 9:01:40, and the next
  // page opens at 9:01:50, so it lies entirely in the gap between the pages.
  const times = { startedAt: Date.now(), measuredAt: Date.now() + 30_000 }
  await passSeconds(40)
  await app.openPage(['YUWELL-BPM'], 'B')
  const emitReading = (changes = {}) => {
    const device = { devType: 'YUWELL-BPM', deviceId: 'a', name: 'YE666' } as const
    const data = { ...device, highPressure: 132, lowPressure: 84, issues: [], ...times, ...changes }
    app.platform.events.emit('getBleValue', { data })
  }
  emitReading()
  expect([app.certainReadings.length, app.doubtfulReadings.length]).toEqual([0, 1])
  // The same start, but the end is now 9:01:50, when the second page is already open. The changed
  // end also keeps it from being a repetition of the first reading.
  emitReading({ measuredAt: Date.now() })
  expect([app.certainReadings.length, app.doubtfulReadings.length]).toEqual([1, 1])
})

it('asks whose values an oximeter had stored, or was already measuring when the page was opened', async () => {
  const spotCheckUuid = toFullUuid(0x2a5e)
  const services = { [toFullUuid(0x1822)]: { [spotCheckUuid]: NOTIFY, [toFullUuid(0x2a5f)]: NOTIFY } }
  const oximeter = central.add('o', 'PC-60F', services)
  storeBinding('PULSE-OXIMETER', oximeter)
  // Sends one value per second, as an oximeter does while a finger is in it. A pause in these
  // values is the sign that the finger was taken out.
  const reportOxygen = async (oxygen: number, seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      oximeter.send(toFullUuid(0x2a5f), [0, oxygen, 0, 72, 0])
      await passSeconds(1)
    }
  }
  app.startDevices()
  const closePage = await app.openPage(['PULSE-OXIMETER'])
  await passSeconds(3)
  // A finished result with its own time, 8:30, which is before the page was opened.
  oximeter.send(spotCheckUuid, [1, 91, 0, 72, 0, 0xea, 0x07, 5, 1, 8, 30, 0])
  expect(app.doubtfulReadings).toMatchObject([{ spo2: 91 }])
  await reportOxygen(98, 3)
  closePage()
  await app.openPage(['PULSE-OXIMETER'])
  // The values continue without a pause across the change of pages, so it may still be the
  // previous resident's finger.
  await reportOxygen(98, 5)
  // Even after 12 seconds without a connection, it may still be the same finger.
  for (const seconds of [0, 12]) {
    oximeter.switchOff()
    await passSeconds(seconds)
    oximeter.isOn = true
    await reportOxygen(98, 5)
  }
  // Four seconds of silence while connected mean that the finger was removed, so the 95 comes from
  // a new one. Silence without a connection, even 12 seconds of it, proves nothing.
  await passSeconds(4)
  await reportOxygen(95, 1)
  // The three values of 98 are those sent on the first page. None of the later ones may be among
  // them.
  expect(app.certainReadings.map((reading) => 'spo2' in reading && reading.spo2)).toEqual([98, 98, 98, 95])
})

it('asks the doctor about a finger that was already in the oximeter when it was connected', async () => {
  const services = { [toFullUuid(0x1822)]: { [toFullUuid(0x2a5f)]: NOTIFY } }
  const oximeter = central.add('o', 'PC-60F', services)
  storeBinding('PULSE-OXIMETER', oximeter)
  const closePage = await app.openPage(['PULSE-OXIMETER'], 'A')
  await passSeconds(5)
  closePage()
  await app.openPage(['PULSE-OXIMETER'], 'B')
  // Starting only now means that the oximeter connects while the second page is open.
  app.startDevices()
  for (let second = 0; second < 10; second++) {
    await passSeconds(1)
    // Values are sent every second from the beginning, so the first ones that arrive show a finger
    // already in place. It may be that of the resident on the previous page.
    oximeter.send(toFullUuid(0x2a5f), [0, 98, 0, 72, 0])
  }
  expect(app.certainReadings).toEqual([])
  expect(app.doubtfulReadings).not.toEqual([])
})

it('asks the doctor about a lung-function test that may have begun before the page was opened', async () => {
  const areTestsCertain: boolean[] = []
  const openPage = (certNumId: string) =>
    app.openPageWith(() =>
      app.useLungTests((_, isFromResident) => areTestsCertain.push(isFromResident), {
        resident: () => certNumId,
        since: () => 0,
      }),
    )
  const emitTest = () => {
    // Only the fields that matter here are filled in, hence the cast.
    const record = { isNewTest: true, timestamp: Date.now() } as CopdLungFunctionRecord
    app.platform.events.emit('copdRecord', record)
  }
  const closePage = await openPage('A')
  await passSeconds(60)
  closePage()
  await openPage('B')
  // The tests end 15 and 25 seconds after the second page was opened. The first may have begun on
  // the page before; the second must count as certain.
  for (const seconds of [15, 10]) {
    await passSeconds(seconds)
    emitTest()
  }
  expect(areTestsCertain).toEqual([false, true])
})

it('waits for a device that replies late, and then requests its stored records', async () => {
  monitor.answersIn = 4_500
  // A fake timer as well: it fires 5 seconds into the waiting below, and from then on the replies
  // take 3 seconds instead of 4.5.
  setTimeout(() => {
    monitor.answersIn = 3_000
  }, 5_000)
  storeBinding('YUWELL-BPM', monitor)
  app.startDevices()
  await passSeconds(7)
  expect(app.getUi('YUWELL-BPM')).toMatchObject({ state: 'connecting', text: '已连接，准备中…' })
  await passSeconds(10)
  expect(app.getUi('YUWELL-BPM').state).toBe('connected')
  // The last record is requested first. The order is checked too.
  expect(monitor.written.map(({ bytes }) => bytes)).toEqual([
    [...RECORD_ACCESS_CONTROL_POINT.last],
    [1, 1, 0],
  ])
})

const reportMeasurementStart = () => monitor.send(Object.keys(monitorServices[toFullUuid(0xfe60)]!)[1]!, [5])
/**
 * No time passes in between, so the connection is lost but the monitor can be found at the next
 * attempt.
 */
const loseConnection = () => {
  monitor.switchOff()
  monitor.isOn = true
}

// The numbers are the expected repeated subscriptions and the expected connections in total. A
// silent monitor gets one more subscription on the same connection. If it rejects that, a new
// connection follows, but no third subscription. Any sign of a measurement rules out the
// repetition, because it could interrupt the measurement.
it.each([
  ['sends nothing', () => {}, 1, 1],
  ['reconnects and sends nothing', loseConnection, 1, 2],
  ['rejects the second subscription', () => Object.assign(monitor, { isStubborn: true }), 1, 2],
  ['has sent a measurement', () => monitor.send(PRESSURE_UUID, NEW_MEASUREMENT), 0, 1],
  ['is measuring', reportMeasurementStart, 0, 1],
  ['lost its connection while measuring', () => [reportMeasurementStart(), loseConnection()], 0, 2],
  ['was told to measure', async () => (await import('./blood-pressure/driver')).bp.startMeasure(), 0, 1],
])(
  'subscribes to the readings again at most once, and only without a sign of a measurement: the monitor %s',
  async (_, prepare, expectedRestarts, expectedConnects) => {
    storeBinding('YUWELL-BPM', monitor)
    app.startDevices()
    await passSeconds(5)
    await prepare()
    await passSeconds(40)
    expect([monitor.restarts, central.connects.length]).toEqual([expectedRestarts, expectedConnects])
  },
)

it('closes the connection if the device never responds, and reports that', async () => {
  monitor.answersIn = Number.POSITIVE_INFINITY
  app.startDevices()
  const { driver } = app.devicesByType['YUWELL-BPM']
  // The handler is attached before time passes. Otherwise the rejection would occur during the
  // waiting without anybody handling it.
  const failureMessage = driver.connect('a').catch((error: Error) => error.message)
  await passSeconds(15)
  expect(await failureMessage).toBe('设备没有回应，请重新打开设备后重试')
  expect(driver.getState()).toMatchObject({ connected: false, connecting: false })
})

// Each entry in `refusals` makes one attempt fail. With two entries the retry fails as well, and
// the message of the second refusal is the one that is reported; with one entry the retry succeeds
// and `connect` resolves to `true`.
it.each([
  ['reports a device that doesn’t respond', () => monitor.switchOff(), '连接超时，请靠近设备后重试'],
  [
    'reports an error if the device refuses the connection twice',
    () => monitor.refusals.push('busy', 'still busy'),
    'still busy',
  ],
  ['connects if the device refuses only the first attempt', () => monitor.refusals.push('busy'), true],
])('%s', async (_, prepare, expectedResult) => {
  prepare()
  const connectResult = app.devicesByType['YUWELL-BPM'].driver
    .connect('a')
    .catch((error: Error) => error.message)
  await passSeconds(15)
  expect(await connectResult).toBe(expectedResult)
})

it('shows that the device has no Bluetooth, and reconnects when an adapter is plugged in', async () => {
  storeBinding('YUWELL-BPM', monitor)
  app.startDevices()
  await passSeconds(10)
  central.switchTo('off')
  await passSeconds(5)
  expect(app.getUi('YUWELL-BPM').text).toBe('本机没有蓝牙')
  await expect(app.askForDevice('SH')).rejects.toThrow('本机没有蓝牙')
  // Nothing else is called, so the change of the adapter's state must be enough to start the
  // reconnection.
  central.switchTo('on')
  await passSeconds(10)
  expect(app.getUi('YUWELL-BPM').state).toBe('connected')
})

// The three cases leave a promise without an answer in different places: while the services are
// listed, at each request to search, and at the first request for the chosen devices. None of them
// may block the reconnection for good.
it.each([
  [
    'that disconnected before it had listed its services',
    () => {
      monitor.answersIn = Number.POSITIVE_INFINITY
      setTimeout(() => monitor.switchOff(), 4_000)
      setTimeout(() => Object.assign(monitor, { isOn: true, answersIn: 100 }), 4_500)
    },
  ],
  [
    'although the browser never replies to the request to search',
    () => {
      vi.spyOn(app.platform.bluetooth, 'hear').mockReturnValue(new Promise(() => {}))
    },
  ],
  [
    'although the browser didn’t reply to the first request',
    () => {
      vi.spyOn(app.platform.bluetooth, 'chosen').mockReturnValueOnce(new Promise(() => {}))
    },
  ],
])('connects a device %s', async (_, prepare) => {
  storeBinding('YUWELL-BPM', monitor)
  app.startDevices()
  prepare()
  await passSeconds(40)
  expect(app.getUi('YUWELL-BPM').state).toBe('connected')
})

// The browser may not know the device's name yet.
it.each(['YE666', ''])(
  'keeps a device’s binding and title if the browser has forgotten it and now reports the name %j',
  async (name) => {
    storeBinding('YUWELL-BPM', monitor)
    // The browser no longer offers the device, so the application can't connect it by itself and
    // must ask the doctor to select it again.
    monitor.isChosen = false
    app.startDevices()
    await passSeconds(10)
    expect(app.getUi('YUWELL-BPM')).toMatchObject({
      state: 'disconnected',
      text: '请点“重连”，再选择一次设备',
    })
    // The first selection fails. The binding must survive that, or the doctor would lose it by a
    // mere refusal of permission.
    central.choice = new Error('蓝牙权限未授予，请在设置中开启')
    await expect(app.reconnectDevice('YUWELL-BPM')).rejects.toThrow('蓝牙权限未授予')
    expect(app.findBoundDevice('YUWELL-BPM')?.bleMac).toBe('a')
    app.renameBoundDevice('YUWELL-BPM', '二组血压计')
    // After it is selected again, the device has another ID.
    central.choice = central.add('a2', name, monitorServices)
    await app.reconnectDevice('YUWELL-BPM')
    await passSeconds(10)
    expect(app.getUi('YUWELL-BPM').state).toBe('connected')
    // The ID is replaced, but the title stays, unlike when another monitor takes over. The stored
    // name also stays when the browser reports an empty one.
    expect(app.findBoundDevice('YUWELL-BPM')).toMatchObject({
      bleMac: 'a2',
      name: 'YE666',
      title: '二组血压计',
    })
  },
)

it.each([
  ['TH-20', ['TH-20']],
  ['', []],
])(
  'lists a forgotten device by its name %j when the doctor reconnects it, because it may not advertise its type',
  async (name, expectedNames) => {
    // The name is changed before the binding is stored, so the binding contains it. Without a name
    // the list must be empty and not contain an empty string.
    storeBinding('Bioland-IT', Object.assign(monitor, { name, isChosen: false }))
    await app.reconnectDevice('Bioland-IT')
    expect(central.requests.at(-1)?.names).toEqual(expectedNames)
  },
)

it('searches for three minutes without long pauses if the doctor asks to reconnect', async () => {
  monitor.isOn = false
  storeBinding('YUWELL-BPM', monitor)
  app.startDevices()
  await app.reconnectDevice('YUWELL-BPM')
  await passSeconds(60)
  expect(app.getUi('YUWELL-BPM')).toMatchObject({ state: 'searching', retryMode: true })
  // Altogether 210 seconds have passed, 30 more than the forced search lasts. The usual pauses
  // between attempts apply again.
  await passSeconds(150)
  expect(app.getUi('YUWELL-BPM')).toEqual({
    state: 'disconnected',
    text: '未连接，60s 后重试',
    retryMode: false,
  })
})

it.each([true, false])(
  'stops searching at the doctor’s request (the browser supports searches: %s)',
  async (canHear) => {
    central.canHear = canHear
    monitor.isOn = false
    storeBinding('YUWELL-BPM', monitor)
    app.startDevices()
    await app.reconnectDevice('YUWELL-BPM')
    // The second request comes while the first is still running. A single stop must end both, and
    // nothing may start again within the next ten minutes.
    await app.reconnectDevice('YUWELL-BPM')
    await passSeconds(3)
    app.devicesByType['YUWELL-BPM'].reconnector.stopForcedRetry()
    await passSeconds(600)
    expect(app.getUi('YUWELL-BPM')).toEqual({
      state: 'disconnected',
      text: '已停止自动连接',
      retryMode: false,
    })
  },
)

it('shows that a bound device can’t measure what its type requires, and doesn’t connect it again', async () => {
  const spirometer = central.add('s', 'B123456789', { [toFullUuid(0xfff0)]: {} })
  // A spirometer is bound as a monitor, so the connection succeeds but the measurement that the
  // type requires is missing. Trying again can't change that, hence the single connection in ten
  // minutes.
  storeBinding('YUWELL-BPM', spirometer)
  app.startDevices()
  await passSeconds(600)
  expect(app.getUi('YUWELL-BPM').text).toBe('这台设备没有血压测量功能')
  expect(central.connects).toHaveLength(1)
})

it('doesn’t replace a device that is off with one of another type', async () => {
  const oximeter = central.add('o', 'YUWELL BO-YX110', {})
  monitor.isOn = false
  storeBinding('YUWELL-BPM', monitor)
  app.setBoundDevice('PULSE-OXIMETER', oximeter)
  // Watches the monitor's driver itself, because the oximeter has a binding of its own and may be
  // connected by its own driver.
  const connectCalls = vi.spyOn(app.devicesByType['YUWELL-BPM'].driver, 'connect')
  app.startDevices()
  await passSeconds(60)
  expect(connectCalls).not.toHaveBeenCalled()
})

it('connects ever less often to a device that disconnects before it is ready', async () => {
  storeBinding('YUWELL-BPM', monitor)
  monitor.answersIn = Number.POSITIVE_INFINITY
  // Ends each connection before it is ready, because the device never answers and disappears every
  // second.
  const disconnectTimer = setInterval(() => {
    monitor.switchOff()
    monitor.isOn = true
  }, 1_000)
  app.startDevices()
  await app.openPage(['YUWELL-BPM'])
  await passSeconds(3_600)
  clearInterval(disconnectTimer)
  // Trying again after each disconnection could lead to up to 3,600 attempts in this hour. Fewer
  // than 100 means an average pause of more than 36 seconds.
  expect(central.connects.length).toBeLessThan(100)
})

it.each([true, false])(
  'searches for absent devices all day without accumulating timers (the browser supports searches: %s)',
  async (canHear) => {
    central.canHear = canHear
    const devTypes = ['YUWELL-BPM', 'PULSE-OXIMETER', 'Bioland-IT'] as const
    for (const devType of devTypes) storeBinding(devType, monitor)
    monitor.isOn = false
    const warnings = vi.spyOn(console, 'warn')
    app.startDevices()
    const closePage = await app.openPage([...devTypes])
    await passSeconds(24 * 3_600)
    // The limit holds after a whole day, so a timer left behind by each search would exceed it by
    // far. The three types must also share one search at most.
    expect(vi.getTimerCount()).toBeLessThan(10)
    expect(central.hearing).toBeLessThanOrEqual(1)
    expect(warnings).not.toHaveBeenCalled()

    // No page needs the devices any more, so the search ends after ten minutes.
    closePage()
    await passSeconds(900)
    // Five minutes after the search should have ended, not a single timer may be pending, or the
    // application would keep waking up for nothing.
    expect(vi.getTimerCount()).toBe(0)
    expect(central.hearing).toBe(0)
  },
)

it('adds newer device types to a stored list from an older version, and keeps its rows', () => {
  const createRow = (devType: string, id: number) => ({ title: devType, bleMac: `mac ${id}`, devType, id })
  // The stored list has an unusable row in the middle, which must be skipped without losing the
  // row after it.
  app.platform.storage.set('bindList', [createRow('Bioland-BPM', 1), null, createRow('SH', 2)])
  // The stored rows keep their IDs 1 and 2, and the added ones get 3, 4 and 5, above the highest
  // that was in use. The IDs therefore don't follow the order of the list.
  expect(app.readBindList().map(({ devType, id, bleMac }) => [devType, id, bleMac])).toEqual([
    ['PULSE-OXIMETER', 4, ''],
    ['Bioland-BPM', 1, 'mac 1'],
    ['YUWELL-BPM', 3, ''],
    ['SH', 2, 'mac 2'],
    ['COPD-RESP', 5, ''],
  ])
})
