import { expect, it } from 'vitest'
import { addModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { installTestPlatform } from '@/platform/testing'
import { createArchiveValueFiller } from './archives'
import {
  createVisitRowConverter,
  toCommonFollowUpRow,
  toFamilyFileRow,
  toPersonSignRow,
  toProfileRow,
} from './to-rows'

installTestPlatform()

const utcMidnight = Date.UTC(2026, 4, 1)
const localTime = new Date(2026, 4, 1, 9, 30).getTime()

it.each([
  [
    'takes the kind of a visit from its list',
    createVisitRowConverter('diabetes')({ id: '9', hyptensSymptoms: '1', followupDate: '2026-05-01' }),
    { type: 2, followupDate: utcMidnight, nextFlupDate: '', lastTime: utcMidnight, divisionId: '' },
  ],
  [
    'parses a day with a time as local time',
    toCommonFollowUpRow({ id: '9', nextFlupDate: '2026-05-01 09:30:00' }),
    { nextFlupDate: localTime, followupDate: '' },
  ],
  [
    'stores when the latest contract of a household ends',
    toFamilyFileRow({
      id: '9',
      familyMemberList: [{ residentName: '王秀英', relationship: '02' }, { residentName: '李强' }, null],
      contractFormList: [
        { signaTime: '2023-01-01', validTermYear: '2024-01-01' },
        { signaTime: '2025-05-01', validTermYear: '2026-05-01' },
      ],
    }),
    { familyMembers: '王秀英@02，李强@，@', signingTime: utcMidnight },
  ],
  [
    'ignores an invalid date',
    toPersonSignRow({ signaTime: 'x', validTermYear: utcMidnight }),
    { signaTime: null, validTermYear: utcMidnight },
  ],
])('converts a server record into a row: %s', (_what, row, expected) => {
  expect(row).toMatchObject({ uploadStatus: '已上传', ...expected })
})

it('ignores invalid server identifiers', () => {
  const ids = ['1734567890123456789', 7, 0, '-1', 'null', ' ', {}, [], true, null]
  expect(ids.map((id) => toProfileRow({ id }).itemId ?? '')).toEqual([
    ids[0],
    7,
    ...ids.slice(2).map(() => ''),
  ])
})

it('takes over name and grid from the archive on this device', async () => {
  await prepareDatabase()
  const archive = { certNumId: '11010519491231002X', residentName: '王秀英', divisionId: 'g1' }
  await addModel('profile', { id: 1, ...archive })
  const record = { id: '9', certNumId: archive.certNumId.toLowerCase(), rate: '70', residentName: '王' }
  const completeRow = await createArchiveValueFiller([record])
  const { data, ...columns } = completeRow(createVisitRowConverter('hypertension'))(record)
  expect(columns).toMatchObject({ residentName: '王秀英', divisionId: 'g1' })
  expect(JSON.parse(data)).toEqual({ ...record, divisionId: 'g1' })
})
