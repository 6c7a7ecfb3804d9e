/** Types in the blood pressure, or receives it from a monitor. */
import { describe, expect, it, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { today } from '@/common/dates'
import { describeValueOrigin } from '@/forms/carry-over'
import { usePressureReadings } from '@/forms/measurements/device-readings'
import { findField } from '@/forms/types'
import { findPageGuard } from '@/navigation/unsaved-changes'
import { type PageQuery, platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { addVisit, LI, latestVisit, openPage, readRows, useStoredVisit, ZHANG } from './testing'

/** Opens a visit that receives the readings of a blood pressure monitor. */
async function openVisitWithMonitor(query: PageQuery) {
  // Reports a single open page with key 1, the key by which the test of saving later looks up the
  // page guard.
  platform.navigation.pages = () => [{ key: 1, route: '', query: {} }]
  const visit = await openPage(query)
  // The low pressure is not mapped to a field here, but suggestions still show it, as in 151/90.
  const keys = { highPressure: 'systolicPress', heart: 'rate' }
  // There is no component around this call, so the app's context is supplied by hand, and the
  // effect scope becomes the owner of the watchers created inside.
  visit.app.runWithContext(() => effectScope().run(() => usePressureReadings(visit.form, keys)))
  return visit
}

/**
 * Both times default to the moment of the call. Tests pass a start of 0 for a reading from the
 * monitor's memory.
 */
function sendReading(highPressure: number, startedAt = Date.now(), measuredAt = Date.now()): void {
  const times = { startedAt, measuredAt }
  const monitorReading = { devType: 'YUWELL-BPM', deviceId: 'a', name: 'YE666', ...times } as const
  platform.events.emit('getBleValue', {
    data: { ...monitorReading, highPressure, lowPressure: 90, issues: [] },
  })
}

describe('with a stored visit', () => {
  const testPlatform = useStoredVisit()

  it('restores the agreed next date when the retyped blood pressure leads to the same class', async () => {
    // Both age groups get the same limit, so the resident's age has no influence on the class.
    const followupClass = { value: true, systolicPress: 140, systolicPress1: 140 }
    useAppStore().setOptions = { isAutoAddVisit: true, followupClass }
    const storedValues = { systolicPress: '151', followupClass: '2', nextFlupDate: '2024-02-09' }
    await addVisit(2, { ...latestVisit, ...storedValues })
    const { form, record } = await openPage({ type: 'edit', id: 2 })
    const { field } = findField(form.definition, 'systolicPress')!
    const nextDates = []
    // The pressures give classes 1, 2 and 1. Class 2 equals the stored class, so the agreed
    // 2024-02-09 must return instead of a newly calculated date.
    for (const typedPressure of ['1', '142', '132']) {
      form.set(field, 'systolicPress', typedPressure, 'input')
      // The next date follows the class only after a tick, so it is read once per typed value.
      await nextTick()
      nextDates.push(record.nextFlupDate)
    }
    expect(nextDates).toEqual(['2024-05-01', '2024-02-09', '2024-05-01'])
  })

  it('applies a reading to the edited visit and updates its class after an earlier visit was shown', async () => {
    useAppStore().setOptions = { followupClass: { value: true, systolicPress: 140, systolicPress1: 140 } }
    // The visit is dated today because a reading for an earlier day is merely suggested.
    await addVisit(2, { ...latestVisit, followupDate: today() })
    const { record, history } = await openVisitWithMonitor({ type: 'edit', id: 2 })
    await history.view(1)
    sendReading(151)
    // A reading from the monitor’s memory may belong to another resident.
    sendReading(188, 0)
    // The record now shows the earlier visit, which must keep its own 130. The reading is applied
    // once the edited visit is shown again, and 188 must not take its place.
    expect(record.systolicPress).toBe('130')
    await history.view()
    await vi.waitFor(() =>
      expect(record).toMatchObject({ systolicPress: '151', rate: '1', followupClass: '2' }),
    )
  })

  it('suggests a reading for a visit of an earlier day instead of filling it in', async () => {
    const { form, record } = await openVisitWithMonitor({ type: 'edit', id: 1 })
    sendReading(151)
    expect(record.systolicPress).toBe('130')
    // Taking the suggestion is what finally writes the reading into the record.
    form.suggestions.systolicPress!.take()
    expect(record.systolicPress).toBe('151')
  })

  it('suggests the newest reading, or the last one to arrive if they are less than a minute apart', async () => {
    const { form } = await openVisitWithMonitor({ type: 'edit', id: 1 })
    // The second reading is 40 seconds older than the first, less than a minute, so the later
    // arrival wins. The third is 120 seconds older than the second and is ignored.
    const suggestedValues = [0, 40, 160].map((secondsAgo, i) => {
      sendReading(151 + i, 0, Date.now() - secondsAgo * 1_000)
      return form.suggestions.systolicPress?.text.split(' ').at(-1)
    })
    expect(suggestedValues).toEqual(['151/90', '152/90', '152/90'])
  })

  it('keeps typed values when a reading arrives', async () => {
    const { form, record } = await openVisitWithMonitor({ type: 'create', ...LI })
    // Typing and leaving the field are both simulated, as input and blur have separate handlers.
    const enterValue = (key: string, text: string) => {
      const { field } = findField(form.definition, key)!
      form.set(field, key, text, 'input')
      form.blur(field, text)
    }
    enterValue('rate', '72')
    sendReading(151)
    expect(record).toMatchObject({ systolicPress: '151', rate: '72' })
    enterValue('systolicPress', '142')
    // The pressure was typed after the first reading had filled it, so this reading may only
    // appear as a suggestion.
    sendReading(160)
    expect(record.systolicPress).toBe('142')
    expect(form.suggestions.systolicPress?.text).toContain('160/90')
  })

  it('lists the replaced readings beside the blood pressure until the doctor enters another resident', async () => {
    const { form } = await openVisitWithMonitor({ type: 'create', ...LI })
    // The repeated 152 adds no entry. The list runs from newest to oldest and holds three values,
    // so 141 drops out when 185 arrives.
    const replacedReadings = [141, 152, 152, 163, 174, 185].map((pressure) => {
      sendReading(pressure)
      return describeValueOrigin(form, 'systolicPress').split('上次 ')[1]
    })
    expect(replacedReadings).toEqual([undefined, '141', '141', '152、141', '163、152、141', '174、163、152'])
    expect(describeValueOrigin(form, 'rate')).not.toContain('上次')
    form.fill(ZHANG)
    form.state.named = ZHANG
    testPlatform.feedback.answers = ['new']
    // The next reading must wait until the form has been emptied for the new resident. Otherwise
    // it could still count among the former resident's readings.
    await vi.waitFor(() => expect(form.record.systolicPress).toBe(''))
    sendReading(142)
    expect(describeValueOrigin(form, 'systolicPress')).not.toContain('上次')
  })

  it('suggests a reading that started before the resident changed, instead of filling it in', async () => {
    const { form, record } = await openVisitWithMonitor({ type: 'create', ...LI })
    form.fill(ZHANG)
    form.state.named = ZHANG
    await vi.waitFor(() => expect(testPlatform.feedback.toasts.at(-1)).toContain('已换成'))
    // Started 30 seconds ago, hence before the change of resident, so it may belong to the former
    // one. The next reading starts now and is filled in.
    sendReading(151, Date.now() - 30_000)
    expect(record.systolicPress).toBe('')
    expect(form.suggestions.systolicPress?.text).toMatch(/^\d\d:\d\d 鱼跃血压计测得 151\/90$/)
    sendReading(142)
    expect(record).toMatchObject({ ...ZHANG, systolicPress: '142' })
  })

  it.each(['new', 'cancel'])(
    'suggests a reading that arrives while the doctor is asked about the changed resident: %s',
    async (answer) => {
      const { form, record } = await openVisitWithMonitor({ type: 'create', ...LI })
      form.fill({ ...ZHANG, rate: '99' })
      // Sending the reading inside the mocked question makes it arrive before the answer. It must
      // remain a suggestion whichever answer follows.
      vi.spyOn(platform.feedback, 'decide').mockImplementation(async () => {
        sendReading(151)
        return answer
      })
      form.state.named = ZHANG
      await vi.waitFor(() => expect(form.suggestions.systolicPress).toBeDefined())
      expect(record.systolicPress).toBe('')
    },
  )

  it('suggests a reading that arrives during a save instead of filling it in', async () => {
    await addVisit(2, { ...latestVisit, followupDate: today() })
    const { form, record, save } = await openVisitWithMonitor({ type: 'edit', id: 2 })
    // Not awaited yet, so that the reading arrives while the save is still running.
    const savePromise = save()
    sendReading(151)
    await savePromise
    await vi.waitFor(() => expect(form.suggestions.systolicPress).toBeDefined())
    // A suggestion alone does not count as an unsaved change.
    expect(findPageGuard({ key: 1 })?.hasUnsavedChanges()).toBe(false)
    form.suggestions.systolicPress!.take()
    expect(record.systolicPress).toBe('151')
    // Saves again to show that the accepted value reaches the stored row and not just the form.
    await save()
    expect((await readRows()).find(({ id }) => id === 2)!.form.systolicPress).toBe('151')
  })
})
