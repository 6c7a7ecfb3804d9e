import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import type { ScriptedCentral, ScriptedDevice } from '@/platform/testing-bluetooth'
import { RECORD_ACCESS_CONTROL_POINT, toFullUuid } from './gatt'
import type { ConnectableType, CopdLungFunctionRecord, DeviceReading, DeviceType } from './types'

const PRESSURE = toFullUuid(0x2a35)
const monitorServices = {
  [toFullUuid(0x1810)]: {
    [PRESSURE]: { notify: true },
    [RECORD_ACCESS_CONTROL_POINT.characteristic]: { write: true, notify: true },
  },
  [toFullUuid(0x180f)]: { [toFullUuid(0x2a19)]: { read: [88] } },
  [toFullUuid(0xfe60)]: {
    '02feff01-6000-1000-8000-000000000000': { write: true },
    '02feff02-6000-1000-8000-000000000000': { notify: true },
  },
}
/** 132/84, pulse 71, without a time. */
const MEASUREMENT = [0x04, 132, 0, 84, 0, 100, 0, 71, 0]
/** The same, measured on 1 May 2026 at 8:30. */
const STORED = [0x06, 132, 0, 84, 0, 100, 0, 0xea, 0x07, 5, 1, 8, 30, 0, 71, 0]

/** The application as it starts: its modules keep what they know, so each test gets new ones. */
async function open() {
  vi.resetModules()
  const { installTestPlatform } = await import('@/platform/testing')
  const { central, navigation } = installTestPlatform()
  const [
    { platform },
    bindings,
    bindList,
    { devicesByType: kinds },
    { useLungTests, useReadings },
    { stackedPageKey },
    { startDevices },
  ] = await Promise.all([
    import('@/platform'),
    import('./binding'),
    import('./bind-list'),
    import('./kinds'),
    import('./use-readings'),
    import('@/navigation/page'),
    import('./start'),
  ])
  /** What surely belongs to the page, and what the doctor has to decide about. */
  const readings: DeviceReading[] = []
  const doubtful: DeviceReading[] = []

  /** Opens a page; answers the function that closes it. */
  async function openPageWith(setup: () => void) {
    await navigation.open('/page')
    const page = { ...navigation.stack.at(-1)!, component: {}, hooks: [] }
    const scope = effectScope()
    createApp({})
      .provide(stackedPageKey, page)
      .runWithContext(() => scope.run(setup))
    return () => scope.stop()
  }

  /** One that takes readings. */
  function openPage(devTypes: DeviceReading['devType'][], certNumId = '') {
    const about = { resident: () => certNumId, since: () => 0 }
    const take = (reading: DeviceReading, isOurs: boolean) => (isOurs ? readings : doubtful).push(reading)
    return openPageWith(() => useReadings(devTypes, take, about))
  }

  const ui = (devType: ConnectableType) => kinds[devType].driver.connection.getUI()
  return {
    platform,
    central,
    ...bindings,
    ...bindList,
    kinds,
    startDevices,
    openPage,
    openPageWith,
    useLungTests,
    readings,
    doubtful,
    ui,
  }
}

let app: Awaited<ReturnType<typeof open>>
let central: ScriptedCentral
let monitor: ScriptedDevice

const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1_000)
const bind = (devType: DeviceType, { id, name }: ScriptedDevice) => app.setBoundDevice(devType, { id, name })

beforeEach(async () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 1, 8, 59) })
  app = await open()
  // Whom a measurement is about that began before the start nobody knows.
  vi.setSystemTime(new Date(2026, 4, 1, 9))
  central = app.central
  monitor = central.add('a', 'YE666', monitorServices)
})
afterEach(() => vi.useRealTimers())

it('connects the bound monitor at the start, and again whenever it is switched on', async () => {
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await pass(10)
  expect(app.ui('YUWELL-BPM')).toEqual({ state: 'connected', text: '已连接', retryMode: false })
  expect(app.kinds['YUWELL-BPM'].driver.getState().battery).toBe(88)

  monitor.switchOff()
  expect(app.ui('YUWELL-BPM')).toMatchObject({ state: 'reconnecting', text: '设备已断开，正在重连…' })
  await pass(30)
  expect(app.ui('YUWELL-BPM')).toMatchObject({ state: 'disconnected' })
  monitor.isOn = true
  await pass(60)
  expect(app.ui('YUWELL-BPM').state).toBe('connected')
})

it('prefers the bound device to another of its brand, and takes that one when it is alone', async () => {
  const second = central.add('b', 'YE666', monitorServices)
  bind('YUWELL-BPM', second)
  app.renameBoundDevice('YUWELL-BPM', '二组血压计')
  app.startDevices()
  await pass(10)
  expect(central.connects).toEqual(['b'])

  second.switchOff()
  await pass(20)
  expect(app.kinds['YUWELL-BPM'].driver.getState()).toMatchObject({ deviceId: 'a', subscribed: true })
  expect(app.findBoundDevice('YUWELL-BPM')).toMatchObject({ bleMac: 'a', title: '鱼跃血压计' })
})

it('takes no device in place of the bound one that the doctor has let go', async () => {
  app.startDevices()
  const own = central.add('b', 'YE666', monitorServices)
  for (const device of [monitor, own]) {
    app.unbindDevice('YUWELL-BPM')
    central.choice = device
    app.bindDevice((await app.findDevice('YUWELL-BPM'))!)
    await pass(10)
  }
  own.switchOff()
  await pass(60)
  expect(central.connects.filter((id) => id === 'a')).toHaveLength(1)
  expect(app.findBoundDevice('YUWELL-BPM')?.bleMac).toBe('b')
})

it('gives a device that was found its place, and lets the one before go', async () => {
  const other = central.add('c', ' Bioland-BPM ', monitorServices)
  app.startDevices()
  central.choice = monitor
  const found = await app.findDevice('Bioland-BPM')
  expect(found).toEqual({ bleMac: 'a', devType: 'YUWELL-BPM', title: '鱼跃血压计', broadcastName: 'YE666' })
  app.bindDevice(found!)
  central.choice = other
  app.bindDevice((await app.findDevice('YUWELL-BPM'))!)
  await pass(10)
  const bound = app.readBindList().filter(({ bleMac }) => bleMac)
  expect(bound.map(({ devType, name }) => [devType, name])).toEqual([
    ['Bioland-BPM', 'Bioland-BPM'],
    ['YUWELL-BPM', 'YE666'],
  ])
  expect([app.ui('Bioland-BPM').state, app.ui('YUWELL-BPM').state]).toEqual(['connected', 'connected'])

  app.unbindDevice('YUWELL-BPM')
  await pass(60)
  expect(app.ui('YUWELL-BPM')).toEqual({ state: 'unbound', text: '未绑定设备', retryMode: false })
  expect(app.kinds['YUWELL-BPM'].driver.isConnected()).toBe(false)
})

it('leaves the search for one device when another is bound', async () => {
  monitor.isOn = false
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await pass(4)
  central.choice = central.add('b', 'YE666', monitorServices)
  app.bindDevice((await app.findDevice('YUWELL-BPM'))!)
  monitor.isOn = true
  await pass(2)
  expect(central.connects).toEqual(['b'])
  expect(app.ui('YUWELL-BPM').state).toBe('connected')
})

const notify = { notify: true }
const write = { write: true }
const [STREAM, STREAM_REQUESTS, STREAM_VALUES] = [1, 2, 3].map(
  (n) => `6e40000${n}-b5a3-f393-e0a9-e50e24dcca9e`,
)

it.each([
  [
    'Bioland-BPM',
    { [toFullUuid(0x1810)]: { [PRESSURE]: notify } },
    PRESSURE,
    MEASUREMENT,
    { highPressure: 132 },
    [],
  ],
  [
    'Bioland-IT',
    { [toFullUuid(0x1809)]: { [toFullUuid(0x2a1c)]: notify } },
    toFullUuid(0x2a1c),
    [0, 109, 1, 0, 255],
    { value: 36.5 },
    [],
  ],
  [
    'SH',
    { [toFullUuid(0x181d)]: { [toFullUuid(0x2a9d)]: notify } },
    toFullUuid(0x2a9d),
    [0, 16, 54],
    { weight: 69.2 },
    [],
  ],
  [
    'PULSE-OXIMETER',
    { [STREAM!]: { [STREAM_REQUESTS!]: write, [STREAM_VALUES!]: notify } },
    STREAM_VALUES!,
    [0xaa, 0x55, 1, 6, 1, 98, 72, 0, 13, 0],
    { spo2: 98, pr: 72, pi: 1.3 },
    [[0xaa, 0x55, 1, 2, 1, 0]],
  ],
] as const)(
  'takes readings of the kind %s',
  async (devType, services, characteristic, bytes, values, asked) => {
    const device = central.add('d', 'device', services)
    bind(devType, device)
    app.startDevices()
    await app.openPage([devType])
    await pass(25)
    device.send(characteristic, bytes)
    expect(app.readings).toMatchObject([{ devType, deviceId: 'd', ...values }])
    expect(device.written.map(({ bytes }) => bytes)).toEqual(asked)
  },
)

it('drops no value of a thermometer whose clock was never set, also when the next resident has the same', async () => {
  const device = central.add('d', 'device', { [toFullUuid(0x1809)]: { [toFullUuid(0x2a1c)]: notify } })
  const tell = () => device.send(toFullUuid(0x2a1c), [2, 109, 1, 0, 255, 0xd0, 0x07, 1, 1, 0, 0, 0])
  bind('Bioland-IT', device)
  app.startDevices()
  const closePage = await app.openPage(['Bioland-IT'])
  await pass(3)
  tell()
  closePage()
  await app.openPage(['Bioland-IT'])
  await pass(300)
  tell()
  expect(app.doubtful).toMatchObject(Array(2).fill({ value: 36.5, measuredAt: 0 }))
})

it('leaves to the doctor what may be the next resident’s equal value, where the clock tells no seconds', async () => {
  const device = central.add('d', 'device', { [toFullUuid(0x1809)]: { [toFullUuid(0x2a1c)]: notify } })
  const tell = (value: number, minute: number) =>
    device.send(toFullUuid(0x2a1c), [2, value, 1, 0, 255, 0xea, 0x07, 5, 1, 9, minute, 0])
  bind('Bioland-IT', device)
  app.startDevices()
  const closePage = await app.openPage(['Bioland-IT'])
  await pass(3)
  for (const [minute, value] of [112, 111, 110].entries()) {
    tell(value, minute)
    await pass(60)
  }
  tell(109, 3)
  expect(app.readings.at(-1)).toMatchObject({ value: 36.5 })
  closePage()
  await app.openPage(['Bioland-IT'])
  const before = app.doubtful.length
  tell(109, 3)
  expect(app.doubtful).toHaveLength(before)
  await pass(20)
  tell(109, 3)
  expect(app.doubtful.slice(before)).toMatchObject([{ value: 36.5 }])
})

it('asks a glucose meter that stays connected, and takes what it measures meanwhile', async () => {
  const GLUCOSE = toFullUuid(0x2a18)
  const services = {
    [GLUCOSE]: notify,
    [RECORD_ACCESS_CONTROL_POINT.characteristic]: { ...notify, ...write },
  }
  const meter = central.add('d', 'meter', { [toFullUuid(0x1808)]: services })
  /** Its clock is half an hour slow. */
  const tell = (number: number, minute: number, value: number) =>
    meter.send(GLUCOSE, [2, number, 0, 0xea, 0x07, 5, 1, 8, minute, 5, value, 0xb0, 0x11])
  bind('Bioland-BGM', meter)
  app.startDevices()
  await app.openPage(['Bioland-BGM'])
  await pass(5)
  tell(7, 29, 200)
  expect(app.doubtful).toMatchObject([{ value: 11.1 }])
  await pass(10)
  tell(7, 29, 200)
  await pass(10)
  tell(8, 30, 100)
  expect([app.doubtful.length, app.readings]).toMatchObject([1, [{ value: 5.6 }]])
  expect(meter.written.map(({ bytes }) => bytes)).toEqual(Array(3).fill(RECORD_ACCESS_CONTROL_POINT.last))
})

it('answers the spirometer, puts its lines together and knows a new test', async () => {
  const [values, answers] = [toFullUuid(0xfff4), toFullUuid(0xfff3)]
  const device = central.add('d', 'A123456789', {
    [toFullUuid(0xfff0)]: { [values]: notify, [answers]: write },
  })
  const { copd } = await import('./spirometer/driver')
  const heard: CopdLungFunctionRecord[] = []
  app.platform.events.on('copdRecord', (record) => heard.push(record))
  void copd.connect(device.id, device.name)
  await pass(5)
  const say = (text: string) => device.send(values, [...new TextEncoder().encode(text)])
  say('#db_sk_report_info_b1,1,da\r\n')
  expect(String.fromCharCode(...device.written[0]!.bytes)).toBe(
    '#db_sk_report_info_b1,0b1,A123456789,B8.01,1,11,1,0,0,0,0,da',
  )
  // It said nothing about anybody.
  expect(heard).toEqual([])

  const test = '#db_ax_fvc,1,412,3.02,3.50,da\r\n'
  // Connected a moment ago, it tells its last test.
  say(test.replace('412', '300'))
  await pass(20)
  for (const said of ['#db_ax_fvc,1,300,2.', '#db_ax_fvc,1,412,3.0', '2,3.5']) say(said)
  device.send(values, [0, 72, 98, 16, 1, 109])
  say('0,da\r\n')
  say(test + test.replace('412', '420'))
  await pass(60)
  say(test + test.replace('412', '300'))
  expect(heard.map(({ pef, fev1, heartRate, isNewTest }) => [pef, fev1, heartRate, isNewTest])).toEqual([
    [300, 3.02, null, false],
    [null, null, 72, false],
    [412, 3.02, null, true],
    [420, 3.02, null, true],
    // The drug has changed nothing.
    [412, 3.02, null, true],
    [300, 3.02, null, false],
  ])
  for (let rate = 60; rate < 120; rate++) device.send(values, [0, rate, 98, 16, 1, 109])
  expect(copd.getDataHistory()).toHaveLength(50)
})

it('tells how a measurement is going that was started from here', async () => {
  const { bp } = await import('./blood-pressure/driver')
  const notices = Object.keys(monitorServices[toFullUuid(0xfe60)]!)[1]!
  await expect(bp.startMeasure()).rejects.toThrow('设备未连接')
  void bp.connect(monitor.id)
  await pass(5)
  await bp.startMeasure()
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'standby', cmdState: 'pending' })
  await expect(bp.startMeasure()).rejects.toThrow('正在等待设备开始测量')
  monitor.send(notices, [5])
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'measuring', cmdState: 'ok', cmdMsg: '' })
  monitor.send(notices, [1, 0, 0, 5])
  expect(bp.getDeviceInfo()).toMatchObject({
    runningState: 'failed',
    cmdMsg: '测量异常：袖带绑法不对或漏气',
    errTag: 'error-5',
  })
  monitor.send(notices, [5])
  await pass(46)
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'failed', cmdMsg: '测量未完成：未收到测量数据' })
  monitor.send(PRESSURE, MEASUREMENT)
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'measured', cmdState: 'ok', cmdMsg: '' })
  await pass(9)
  expect(bp.getDeviceInfo().runningState).toBe('standby')
  monitor.send(PRESSURE, [0, 0xff, 7, 0xff, 7, 0xff, 7])
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'failed', cmdMsg: '没有测得血压' })
  await pass(11)
  await bp.startMeasure()
  await pass(21)
  expect(bp.getDeviceInfo()).toMatchObject({ runningState: 'standby', cmdState: 'timeout' })
})

it('hands a measurement to the page in front, also after the link was lost meanwhile', async () => {
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await app.openPage(['YUWELL-BPM'])
  await pass(20)
  monitor.switchOff()
  monitor.isOn = true
  await pass(20)
  monitor.send(PRESSURE, MEASUREMENT)
  expect(app.readings).toMatchObject([
    { devType: 'YUWELL-BPM', name: 'YE666', highPressure: 132, lowPressure: 84, heart: 71, issues: [] },
  ])

  await app.openPage(['Bioland-IT'])
  monitor.send(PRESSURE, MEASUREMENT)
  expect(app.readings).toHaveLength(1)
})

it('leaves to the doctor what may have been measured before the page was opened', async () => {
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await app.openPage(['YUWELL-BPM'])
  await pass(3)
  monitor.send(PRESSURE, STORED)
  expect(app.doubtful).toMatchObject([{ measuredAt: new Date(2026, 4, 1, 8, 30).getTime() }])
  // By now the monitor has handed over what it had: this one is new, and its clock is wrong.
  await pass(70)
  monitor.send(PRESSURE, STORED.with(12, 31))
  expect(app.readings).toHaveLength(1)
  // The doctor may have corrected it since.
  monitor.send(PRESSURE, STORED.with(12, 31))
  expect([app.readings.length, app.doubtful.length]).toEqual([1, 1])
})

/** The monitor tells that its cuff is being filled. */
async function beginMeasurement(): Promise<void> {
  const notices = Object.keys(monitorServices[toFullUuid(0xfe60)]!)[1]!
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await app.openPage(['YUWELL-BPM'])
  await pass(5)
  monitor.send(notices, [5])
}

it('asks a monitor that was gone while it measured for the result, once it must have one', async () => {
  await beginMeasurement()
  const leave = async () => {
    monitor.switchOff()
    monitor.isOn = true
    await pass(10)
  }
  await leave()
  await pass(30)
  expect(monitor.written).toEqual([])
  await pass(12)
  expect(monitor.written).toMatchObject([{ bytes: RECORD_ACCESS_CONTROL_POINT.last }])
  monitor.send(PRESSURE, STORED)
  expect(app.doubtful).toMatchObject([{ highPressure: 132 }])
  await leave()
  await pass(60)
  expect(monitor.written).toHaveLength(1)
})

it('takes nothing that a monitor hands over while it measures for the result', async () => {
  await beginMeasurement()
  await pass(22)
  monitor.send(PRESSURE, STORED)
  await pass(10)
  monitor.send(PRESSURE, MEASUREMENT)
  expect([app.readings.length, app.doubtful.length]).toEqual([1, 1])
})

it('leaves to the doctor what a monitor hands over whose clock was never set', async () => {
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await app.openPage(['YUWELL-BPM'])
  await pass(20)
  monitor.send(PRESSURE, [...STORED].fill(0, 7, 14))
  expect(app.readings).toEqual([])
  expect(app.doubtful).toMatchObject([{ measuredAt: 0 }])
})

it.each([
  ['another resident', '510100195001011234', 1],
  ['the same resident', '51010019500101123x', 2],
])('knows on a page for %s whether a measurement was begun with them', async (_, certNumId, taken) => {
  const notices = Object.keys(monitorServices[toFullUuid(0xfe60)]!)[1]!
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  const closePage = await app.openPage(['YUWELL-BPM'], '51010019500101123X')
  await pass(5)
  monitor.send(notices, [5])
  await pass(5)
  closePage()
  await app.openPage(['YUWELL-BPM'], certNumId)
  await pass(20)
  monitor.send(PRESSURE, MEASUREMENT)
  monitor.send(notices, [5])
  await pass(30)
  monitor.send(PRESSURE, MEASUREMENT)
  expect(app.readings).toHaveLength(taken)
})

it('leaves to the doctor what may have begun before the application was opened', async () => {
  await app.openPage(['YUWELL-BPM'])
  const tell = (startedAt: number) => {
    const device = { devType: 'YUWELL-BPM', deviceId: 'a', name: 'YE666' } as const
    const times = { startedAt, measuredAt: Date.now() }
    const data = { ...device, highPressure: 132, lowPressure: 84, issues: [], ...times }
    app.platform.events.emit('getBleValue', { data })
  }
  tell(new Date(2026, 4, 1, 8, 58).getTime())
  expect([app.readings.length, app.doubtful.length]).toEqual([0, 1])
})

it('takes what was begun between two pages for the second, and leaves to the doctor what was over by then', async () => {
  const closePage = await app.openPage(['YUWELL-BPM'], 'A')
  await pass(60)
  closePage()
  await pass(10)
  const times = { startedAt: Date.now(), measuredAt: Date.now() + 30_000 }
  await pass(40)
  await app.openPage(['YUWELL-BPM'], 'B')
  const tell = (changes = {}) => {
    const device = { devType: 'YUWELL-BPM', deviceId: 'a', name: 'YE666' } as const
    const data = { ...device, highPressure: 132, lowPressure: 84, issues: [], ...times, ...changes }
    app.platform.events.emit('getBleValue', { data })
  }
  tell()
  expect([app.readings.length, app.doubtful.length]).toEqual([0, 1])
  tell({ measuredAt: Date.now() })
  expect([app.readings.length, app.doubtful.length]).toEqual([1, 1])
})

it('takes from an oximeter nothing of the finger before, and nothing that it had stored', async () => {
  const spotCheck = toFullUuid(0x2a5e)
  const services = { [toFullUuid(0x1822)]: { [spotCheck]: notify, [toFullUuid(0x2a5f)]: notify } }
  const oximeter = central.add('o', 'PC-60F', services)
  bind('PULSE-OXIMETER', oximeter)
  const report = async (oxygen: number, seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      oximeter.send(toFullUuid(0x2a5f), [0, oxygen, 0, 72, 0])
      await pass(1)
    }
  }
  app.startDevices()
  const closePage = await app.openPage(['PULSE-OXIMETER'])
  await pass(3)
  oximeter.send(spotCheck, [1, 91, 0, 72, 0, 0xea, 0x07, 5, 1, 8, 30, 0])
  expect(app.doubtful).toMatchObject([{ spo2: 91 }])
  await report(98, 3)
  closePage()
  await app.openPage(['PULSE-OXIMETER'])
  await report(98, 5)
  // However long the link was lost, the finger may be the same.
  for (const seconds of [0, 12]) {
    oximeter.switchOff()
    await pass(seconds)
    oximeter.isOn = true
    await report(98, 5)
  }
  await pass(4)
  await report(95, 1)
  expect(app.readings.map((reading) => 'spo2' in reading && reading.spo2)).toEqual([98, 98, 98, 95])
})

it('leaves to the doctor whose finger was in the oximeter when the link came up', async () => {
  const services = { [toFullUuid(0x1822)]: { [toFullUuid(0x2a5f)]: notify } }
  const oximeter = central.add('o', 'PC-60F', services)
  bind('PULSE-OXIMETER', oximeter)
  const closePage = await app.openPage(['PULSE-OXIMETER'], 'A')
  await pass(5)
  closePage()
  await app.openPage(['PULSE-OXIMETER'], 'B')
  app.startDevices()
  for (let second = 0; second < 10; second++) {
    await pass(1)
    oximeter.send(toFullUuid(0x2a5f), [0, 98, 0, 72, 0])
  }
  expect(app.readings).toEqual([])
  expect(app.doubtful).not.toEqual([])
})

it('leaves to the doctor whose lungs were tested when the test may have begun before the page', async () => {
  const tests: boolean[] = []
  const openPage = (certNumId: string) =>
    app.openPageWith(() =>
      app.useLungTests((_, isOurs) => tests.push(isOurs), { resident: () => certNumId, since: () => 0 }),
    )
  const tell = () => {
    const record = { isNewTest: true, timestamp: Date.now() } as CopdLungFunctionRecord
    app.platform.events.emit('copdRecord', record)
  }
  const closePage = await openPage('A')
  await pass(60)
  closePage()
  await openPage('B')
  for (const seconds of [15, 10]) {
    await pass(seconds)
    tell()
  }
  expect(tests).toEqual([false, true])
})

it('waits for a device that answers late, and asks then for what it measured meanwhile', async () => {
  monitor.answersIn = 4_500
  setTimeout(() => {
    monitor.answersIn = 3_000
  }, 5_000)
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await pass(7)
  expect(app.ui('YUWELL-BPM')).toMatchObject({ state: 'connecting', text: '已连接，准备中…' })
  await pass(10)
  expect(app.ui('YUWELL-BPM').state).toBe('connected')
  expect(monitor.written.map(({ bytes }) => bytes)).toEqual([
    [...RECORD_ACCESS_CONTROL_POINT.last],
    [1, 1, 0],
  ])
})

const startByKey = () => monitor.send(Object.keys(monitorServices[toFullUuid(0xfe60)]!)[1]!, [5])
const leaveAndReturn = () => {
  monitor.switchOff()
  monitor.isOn = true
}

it.each([
  ['is silent', () => {}, 1, 1],
  ['is back and silent', leaveAndReturn, 1, 2],
  ['refuses it', () => Object.assign(monitor, { isStubborn: true }), 1, 2],
  ['has measured', () => monitor.send(PRESSURE, MEASUREMENT), 0, 1],
  ['measures', startByKey, 0, 1],
  ['was gone while it measured', () => [startByKey(), leaveAndReturn()], 0, 2],
  ['is to measure', async () => (await import('./blood-pressure/driver')).bp.startMeasure(), 0, 1],
])('tells a monitor only once more to report: one that %s', async (_, prepare, restarts, connects) => {
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await pass(5)
  await prepare()
  await pass(40)
  expect([monitor.restarts, central.connects.length]).toEqual([restarts, connects])
})

it('gives up a link over which nothing comes, and says so', async () => {
  monitor.answersIn = Number.POSITIVE_INFINITY
  app.startDevices()
  const { driver } = app.kinds['YUWELL-BPM']
  const connected = driver.connect('a').catch((error: Error) => error.message)
  await pass(15)
  expect(await connected).toBe('设备没有回应，请重新打开设备后重试')
  expect(driver.getState()).toMatchObject({ connected: false, connecting: false })
})

it.each([
  ['is silent', () => monitor.switchOff(), '连接超时，请靠近设备后重试'],
  ['refuses twice', () => monitor.refusals.push('busy', 'still busy'), 'still busy'],
  ['refuses once', () => monitor.refusals.push('busy'), true],
])('answers a call to a device that %s', async (_, prepare, answer) => {
  prepare()
  const connected = app.kinds['YUWELL-BPM'].driver.connect('a').catch((error: Error) => error.message)
  await pass(15)
  expect(await connected).toBe(answer)
})

it('tells that Bluetooth is off, and goes on when it is back', async () => {
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await pass(10)
  central.switchTo('off')
  await pass(5)
  expect(app.ui('YUWELL-BPM').text).toBe('蓝牙未打开，请先打开蓝牙')
  await expect(app.findDevice('SH')).rejects.toThrow('您的蓝牙未开启')
  central.switchTo('on')
  await pass(10)
  expect(app.ui('YUWELL-BPM').state).toBe('connected')
})

it.each([
  [
    'that goes before it has said what it measures',
    () => {
      monitor.answersIn = Number.POSITIVE_INFINITY
      setTimeout(() => monitor.switchOff(), 4_000)
      setTimeout(() => Object.assign(monitor, { isOn: true, answersIn: 100 }), 4_500)
    },
  ],
  [
    'while the browser never says whether it can hear devices',
    () => {
      vi.spyOn(app.platform.bluetooth, 'hear').mockReturnValue(new Promise(() => {}))
    },
  ],
  [
    'that the browser was asked for in vain',
    () => {
      vi.spyOn(app.platform.bluetooth, 'chosen').mockReturnValueOnce(new Promise(() => {}))
    },
  ],
])('connects a device %s', async (_, prepare) => {
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  prepare()
  await pass(40)
  expect(app.ui('YUWELL-BPM').state).toBe('connected')
})

// The browser may not have heard its name yet.
it.each(['YE666', ''])('keeps the place of a device that the browser has forgotten: %j', async (name) => {
  bind('YUWELL-BPM', monitor)
  monitor.isChosen = false
  app.startDevices()
  await pass(10)
  expect(app.ui('YUWELL-BPM')).toMatchObject({ state: 'disconnected', text: '请点“重连”，再选择一次设备' })
  central.choice = new Error('蓝牙权限未授予，请在设置中开启')
  await expect(app.reconnectDevice('YUWELL-BPM')).rejects.toThrow('蓝牙权限未授予')
  expect(app.findBoundDevice('YUWELL-BPM')?.bleMac).toBe('a')
  app.renameBoundDevice('YUWELL-BPM', '二组血压计')
  // Chosen anew, it has another identifier.
  central.choice = central.add('a2', name, monitorServices)
  await app.reconnectDevice('YUWELL-BPM')
  await pass(10)
  expect(app.ui('YUWELL-BPM').state).toBe('connected')
  expect(app.findBoundDevice('YUWELL-BPM')).toMatchObject({
    bleMac: 'a2',
    name: 'YE666',
    title: '二组血压计',
  })
})

it('searches three minutes without a pause for a doctor who wants the device', async () => {
  monitor.isOn = false
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await app.reconnectDevice('YUWELL-BPM')
  await pass(60)
  expect(app.ui('YUWELL-BPM')).toMatchObject({ state: 'searching', retryMode: true })
  await pass(150)
  expect(app.ui('YUWELL-BPM')).toEqual({
    state: 'disconnected',
    text: '未连接，60s 后重试',
    retryMode: false,
  })
})

it.each([true, false])('stops when the doctor says so (hearing: %s)', async (canHear) => {
  central.canHear = canHear
  monitor.isOn = false
  bind('YUWELL-BPM', monitor)
  app.startDevices()
  await app.reconnectDevice('YUWELL-BPM')
  await app.reconnectDevice('YUWELL-BPM')
  await pass(3)
  app.kinds['YUWELL-BPM'].reconnect.stopForcedRetry()
  await pass(600)
  expect(app.ui('YUWELL-BPM')).toEqual({ state: 'disconnected', text: '已停止自动连接', retryMode: false })
})

it('says that a bound device measures something else, and leaves it alone', async () => {
  const spirometer = central.add('s', 'B123456789', { [toFullUuid(0xfff0)]: {} })
  bind('YUWELL-BPM', spirometer)
  app.startDevices()
  await pass(600)
  expect(app.ui('YUWELL-BPM').text).toBe('这台设备没有血压测量功能')
  expect(central.connects).toHaveLength(1)
})

it('takes no device in place of the bound one that has a place of its own', async () => {
  const oximeter = central.add('o', 'YUWELL BO-YX110', {})
  monitor.isOn = false
  bind('YUWELL-BPM', monitor)
  app.setBoundDevice('PULSE-OXIMETER', oximeter)
  const calls = vi.spyOn(app.kinds['YUWELL-BPM'].driver, 'connect')
  app.startDevices()
  await pass(60)
  expect(calls).not.toHaveBeenCalled()
})

it('calls a device ever less often that goes each time before it has measured anything', async () => {
  bind('YUWELL-BPM', monitor)
  monitor.answersIn = Number.POSITIVE_INFINITY
  const going = setInterval(() => {
    monitor.switchOff()
    monitor.isOn = true
  }, 1_000)
  app.startDevices()
  await app.openPage(['YUWELL-BPM'])
  await pass(3_600)
  clearInterval(going)
  expect(central.connects.length).toBeLessThan(100)
})

it.each([true, false])(
  'looks a day long for absent devices without piling anything up (hearing: %s)',
  async (canHear) => {
    central.canHear = canHear
    const devTypes = ['YUWELL-BPM', 'PULSE-OXIMETER', 'Bioland-IT'] as const
    for (const devType of devTypes) bind(devType, monitor)
    monitor.isOn = false
    const logged = vi.spyOn(console, 'warn')
    app.startDevices()
    const closePage = await app.openPage([...devTypes])
    await pass(24 * 3_600)
    expect(vi.getTimerCount()).toBeLessThan(10)
    expect(central.hearing).toBeLessThanOrEqual(1)
    expect(logged).not.toHaveBeenCalled()

    // Nobody waits any more: after ten minutes the search ends.
    closePage()
    await pass(900)
    expect(vi.getTimerCount()).toBe(0)
    expect(central.hearing).toBe(0)
  },
)

it('adds places for newer kinds to an old list, and leaves the others as they are', () => {
  const row = (devType: string, id: number) => ({ title: devType, bleMac: `mac ${id}`, devType, id })
  app.platform.storage.set('bindList', [row('Bioland-BPM', 1), null, row('SH', 2)])
  expect(app.readBindList().map(({ devType, id, bleMac }) => [devType, id, bleMac])).toEqual([
    ['PULSE-OXIMETER', 4, ''],
    ['Bioland-BPM', 1, 'mac 1'],
    ['YUWELL-BPM', 3, ''],
    ['SH', 2, 'mac 2'],
    ['COPD-RESP', 5, ''],
  ])
})
