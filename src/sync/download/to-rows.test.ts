import { expect, it } from 'vitest'
import { installTestPlatform } from '@/platform/testing'
import { toCommonFollowUp, toFamilyFile, toFollowUp, toPersonSign, toProfile } from './to-rows'

installTestPlatform()

const archive = { residentName: '王秀英', divisionId: 'g1' }
const day = Date.UTC(2026, 4, 1)
const localTime = new Date(2026, 4, 1, 9, 30).getTime()

it.each([
  [
    'files a visit under the list that it came from',
    toFollowUp('diabetes')({ id: '9', hyptensSymptoms: '1', followupDate: '2026-05-01' }, archive),
    { type: 2, followupDate: day, nextFlupDate: '', lastTime: day, divisionId: 'g1' },
  ],
  [
    'prefers the name of the archive on this device',
    toCommonFollowUp({ id: '9', residentName: '王', nextFlupDate: '2026-05-01 09:30:00' }, archive),
    { residentName: '王秀英', nextFlupDate: localTime, followupDate: '' },
  ],
  [
    'knows when the latest contract of a household ends',
    toFamilyFile({
      id: '9',
      familyMemberList: [{ residentName: '王秀英', relationship: '02' }, { residentName: '李强' }, null],
      contractFormList: [
        { signaTime: '2023-01-01', validTermYear: '2024-01-01' },
        { signaTime: '2025-05-01', validTermYear: '2026-05-01' },
      ],
    }),
    { familyMembers: '王秀英@02，李强@，@', signingTime: day },
  ],
  [
    'leaves out what is no date',
    toPersonSign({ signaTime: 'x', validTermYear: day }),
    { signaTime: null, validTermYear: day },
  ],
])('%s', (_what, row, expected) => {
  expect(row).toMatchObject({ uploadStatus: '已上传', ...expected })
})

it('takes for an identifier only what can be one', () => {
  const ids = ['1734567890123456789', 7, 0, '-1', 'null', ' ', {}, [], true, null]
  expect(ids.map((id) => toProfile({ id }).itemId ?? '')).toEqual([ids[0], 7, ...ids.slice(2).map(() => '')])
})

it('keeps the whole record, with what the device knows better', () => {
  const { data } = toFollowUp('hypertension')({ id: '9', rate: '70', residentName: '王' }, archive)
  expect(JSON.parse(data)).toEqual({ id: '9', rate: '70', residentName: '王', divisionId: 'g1' })
})
