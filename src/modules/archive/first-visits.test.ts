/** What a first visit is until somebody has made it, and what takes its place. */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { today } from '@/common/dates'
import { businessTables } from '@/database/business-tables'
import { editModel, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { countRows } from '@/database/soft-delete'
import { buildUnsentCondition } from '@/database/unsent'
import { readMemberVisits } from '@/modules/household/visit-status'
import { hypertensionUpload } from '@/modules/hypertension/upload'
import { installTestPlatform } from '@/platform/testing'
import { recordKinds } from '@/records/kinds'
import { toFollowUp } from '@/sync/download/to-rows'
import { mergeSyncRows } from '@/sync/merge/merge-rows'
import { saveUploadAttempts } from '@/sync/unanswered'
import { findWaitingRows } from '@/upload/everything/waiting'
import { getRecordStore } from '@/upload/stores/store'
import { defaultVisitFilters } from '@/visits/list/filters'
import { readVisits } from '@/visits/list/read-visits'
import { generateFromCheckups } from './pull/generate'
import { parseResidentParts, saveResidentPart } from './pull/resident-parts'
import { updateRecordsAfterSave } from './save'

const WANG = { residentName: '王秀英', certNumId: '33010619610914002X', divisionId: 'G1' }
const made = { ...WANG, certNumId: WANG.certNumId.toLowerCase(), followupDate: '2026-05-01' }

beforeEach(async () => {
  installTestPlatform()
  setActivePinia(createPinia())
  await prepareDatabase()
  await updateRecordsAfterSave(WANG, ['hypertension', 'diabetes'])
})

const listed = async (quarterComplete: string) => {
  const filters = { ...defaultVisitFilters, quarterComplete, append: '2' }
  return (await readVisits(recordKinds.hypertension, filters, { number: 1, size: 20 })).rows
}

it('is due and not made, so that nobody counts or sends it', async () => {
  const [row] = await findModel<{ id: number }>('followUp', 'type = 1')
  expect(row).toMatchObject({ followupDate: null, nextFlupDate: Date.parse(today()) })
  expect(await listed('2')).toMatchObject([{ id: row!.id, uploadStatus: '待随访' }])
  expect(await listed('1')).toEqual([])
  expect(await readMemberVisits([WANG.certNumId])).toEqual(new Map())

  expect(await findWaitingRows()).toMatchObject({ hypertension: [], diabetes: [] })
  expect(await countRows('followUp', buildUnsentCondition(businessTables.followUp))).toBe(0)
  expect(await getRecordStore('hypertension').read([row!.id], hypertensionUpload)).toMatchObject([
    { refusal: '还没有随访，填写并保存后才能上传' },
  ])
})

it('is no other visit, though that may have lost its day', async () => {
  await editModel('followUp', 'type = 1', { data: '{"systolicPress":"150"}' })
  expect(await countRows('followUp', buildUnsentCondition(businessTables.followUp))).toBe(1)
  await mergeSyncRows(businessTables.followUp, [toFollowUp('hypertension')({ id: '7', ...made })])
  expect(await findModel('followUp', 'type = 1')).toHaveLength(2)
})

it.each([
  ['goes with a disease that the archive has lost again', true],
  ['stays when somebody has made it', false],
])('%s', async (_, isDue) => {
  if (!isDue) await editModel('followUp', { followupDate: 1 })
  const { done } = await updateRecordsAfterSave(WANG, [], WANG, ['hypertension'])
  expect(done).toEqual(isDue ? ['已取消未填写的高血压随访'] : [])
  expect(await findModel('followUp', 'type = 2')).toHaveLength(1)
})

it.each([
  [
    'generated from a check-up',
    () => {
      const history = [{ historyName: '0202', value: ['有'] }]
      const checkup = {
        ...made,
        systolicPress: '150',
        basicInfoVO: { ...made, basicInfoHistoryList: history },
      }
      return generateFromCheckups([checkup], '', () => {})
    },
  ],
  [
    'pulled from the server',
    () =>
      saveResidentPart(
        parseResidentParts([{ code: 200, body: { type: 2, hyptensFollowUpVO: { id: '7', ...made } } }])[0]!,
      ),
  ],
  [
    'downloaded',
    () => mergeSyncRows(businessTables.followUp, [toFollowUp('hypertension')({ id: '7', ...made })]),
  ],
  [
    'downloaded, although a former version had sent it without an answer',
    async () => {
      const [row] = await findModel<{ id: number }>('followUp', 'type = 1')
      await saveUploadAttempts('followUp', [{ id: row!.id, sent: made, fields: [] }])
      await mergeSyncRows(businessTables.followUp, [toFollowUp('hypertension')({ id: '7', ...made })])
    },
  ],
])('gives way to a visit that is %s', async (_, receive) => {
  await receive()
  const [visit, ...others] = await findModel<{ data: string; followupDate: number }>('followUp', 'type = 1')
  expect(others).toEqual([])
  expect(visit!.followupDate).toBeGreaterThan(0)
  expect(JSON.parse(visit!.data)).not.toHaveProperty('firstFollowUp')
  expect(await findModel('followUp', 'type = 2')).toMatchObject([{ followupDate: null }])
})
