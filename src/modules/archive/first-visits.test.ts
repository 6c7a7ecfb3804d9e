/** Tests due visits: how they are created, left out of counts and uploads, and replaced by real visits. */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { today } from '@/common/dates'
import { businessTables } from '@/database/business-tables'
import { editModel, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { countRows } from '@/database/soft-delete'
import { buildUnsentCondition } from '@/database/unsent'
import { readMemberVisits } from '@/modules/household/visit-status'
import { hypertensionVisitUpload } from '@/modules/hypertension/upload'
import { installTestPlatform } from '@/platform/testing'
import { recordKinds } from '@/records/kinds'
import { createVisitRowConverter } from '@/sync/download/to-rows'
import { mergeSyncRows } from '@/sync/merge/merge-rows'
import { saveUploadAttempts } from '@/sync/upload-attempts'
import { getRecordStore } from '@/upload/stores/store'
import { findWaitingRows } from '@/upload/upload-all/waiting'
import { defaultVisitFilters } from '@/visits/list/filters'
import { readVisits } from '@/visits/list/read-visits'
import { generateFromCheckups } from './pull/generate'
import { parsePulledRecords, savePulledRecord } from './pull/pulled-records'
import { updateRecordsAfterSave } from './save'

const WANG = { residentName: '王秀英', certNumId: '33010619610914002X', divisionId: 'G1' }
/**
 * The X at the end of the ID number is lowercased here, so the tests that replace a due visit also
 * show that residents are matched regardless of case.
 */
const visitValues = { ...WANG, certNumId: WANG.certNumId.toLowerCase(), followupDate: '2026-05-01' }

beforeEach(async () => {
  installTestPlatform()
  setActivePinia(createPinia())
  await prepareDatabase()
  // Leaves two due visits in `followUp`: type 1 for hypertension and type 2 for diabetes. Most
  // tests change the first and use the second to show that other kinds are left alone.
  await updateRecordsAfterSave(WANG, ['hypertension', 'diabetes'])
})

/**
 * "2" lists visits that are still to be made, "1" the completed ones.
 */
const readListedVisits = async (quarterComplete: string) => {
  const filters = { ...defaultVisitFilters, quarterComplete, append: '2' }
  return (await readVisits(recordKinds.hypertension, filters, { number: 1, size: 20 })).rows
}

it('creates a due visit that isn’t counted, uploaded or listed as completed', async () => {
  const [row] = await findModel<{ id: number }>('followUp', 'type = 1')
  // A due visit has no visit date, just a next date. `Date.parse` reads a plain day as midnight
  // UTC, which matches the `'utc'` that `createFirstVisit` passes to `dayToTime`.
  expect(row).toMatchObject({ followupDate: null, nextFlupDate: Date.parse(today()) })
  expect(await readListedVisits('2')).toMatchObject([{ id: row!.id, uploadStatus: '待随访' }])
  expect(await readListedVisits('1')).toEqual([])
  expect(await readMemberVisits([WANG.certNumId])).toEqual(new Map())

  // Covers three ways to an upload: the list of waiting rows, the count of unsent rows, and a
  // direct request for this row, which is refused with a reason.
  expect(await findWaitingRows()).toMatchObject({ hypertension: [], diabetes: [] })
  expect(await countRows('followUp', buildUnsentCondition(businessTables.followUp))).toBe(0)
  expect(await getRecordStore('hypertension').read([row!.id], hypertensionVisitUpload)).toMatchObject([
    { refusal: '还没有随访，填写并保存后才能上传' },
  ])
})

it('doesn’t treat a visit that has lost its date as a due visit', async () => {
  // The new data lacks `firstFollowUp`, while the date column is still null. A missing date alone
  // must not make a due visit, or a real visit would be lost: it counts as unsent, and the
  // download is stored beside it.
  await editModel('followUp', 'type = 1', { data: '{"systolicPress":"150"}' })
  expect(await countRows('followUp', buildUnsentCondition(businessTables.followUp))).toBe(1)
  await mergeSyncRows(businessTables.followUp, [
    createVisitRowConverter('hypertension')({ id: '7', ...visitValues }),
  ])
  expect(await findModel('followUp', 'type = 1')).toHaveLength(2)
})

it.each([
  ['deletes the due visit when the disease is removed from the archive', true],
  ['keeps the first visit if the doctor has already made it', false],
])('%s', async (_, isDue) => {
  // The data still contains `firstFollowUp`, so the date alone protects the visit from deletion.
  if (!isDue) await editModel('followUp', { followupDate: 1 })
  // The last two arguments are the former archive and its kinds. Diabetes isn't among them, so its
  // due visit stays.
  const { done } = await updateRecordsAfterSave(WANG, [], WANG, ['hypertension'])
  expect(done).toEqual(isDue ? ['已取消未填写的高血压随访'] : [])
  expect(await findModel('followUp', 'type = 2')).toHaveLength(1)
})

// Each function stores a real hypertension visit in a different way. The `type: 2` of the pulled
// message is the server's; the visit still has to replace the local row of type 1.
it.each([
  [
    'generated from a check-up',
    () => {
      const history = [{ historyName: '0202', value: ['有'] }]
      const checkup = {
        ...visitValues,
        systolicPress: '150',
        basicInfoVO: { ...visitValues, basicInfoHistoryList: history },
      }
      return generateFromCheckups([checkup], '', () => {})
    },
  ],
  [
    'pulled from the server',
    () =>
      savePulledRecord(
        parsePulledRecords([
          { code: 200, body: { type: 2, hyptensFollowUpVO: { id: '7', ...visitValues } } },
        ])[0]!,
      ),
  ],
  [
    'downloaded',
    () =>
      mergeSyncRows(businessTables.followUp, [
        createVisitRowConverter('hypertension')({ id: '7', ...visitValues }),
      ]),
  ],
  [
    'downloaded, even if an earlier version had sent the due visit to the server',
    async () => {
      const [row] = await findModel<{ id: number }>('followUp', 'type = 1')
      // Records the local row as sent. The merge must still replace it, although the downloaded
      // visit comes with the server's own ID.
      await saveUploadAttempts('followUp', [{ id: row!.id, sent: visitValues, fields: [] }])
      await mergeSyncRows(businessTables.followUp, [
        createVisitRowConverter('hypertension')({ id: '7', ...visitValues }),
      ])
    },
  ],
])('replaces a due visit with a visit that is %s', async (_, createVisit) => {
  await createVisit()
  const [visit, ...otherVisits] = await findModel<{ data: string; followupDate: number }>(
    'followUp',
    'type = 1',
  )
  // Exactly one visit may remain, with a real date and without the mark of a due visit in its
  // data. The diabetes visit keeps its empty date.
  expect(otherVisits).toEqual([])
  expect(visit!.followupDate).toBeGreaterThan(0)
  expect(JSON.parse(visit!.data)).not.toHaveProperty('firstFollowUp')
  expect(await findModel('followUp', 'type = 2')).toMatchObject([{ followupDate: null }])
})
