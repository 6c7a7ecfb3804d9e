import { beforeEach, expect, it } from 'vitest'
import { addModel, connect, initTable } from '@/database/connection'
import type { FormRecord } from '@/forms/types'
import type { PageQuery } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { openVisit } from '@/visits/page/open-visit'
import { copdVisit } from './kind'

const LI = { residentName: '李秀英', certNumId: '110119194803150123' }

beforeEach(async () => {
  installTestPlatform()
  await connect()
  await initTable('followUp')
  const data = JSON.stringify({ ...LI, followupDate: '2026-09-01', mmrc: 2, fev1: 1.3, fasBdGluMg: 7 })
  await addModel('followUp', { id: 1, type: 4, certNumId: LI.certNumId, followupDate: 1, data })
})

it.each<[what: string, query: PageQuery, isFirst: boolean, record: FormRecord]>([
  ['nothing but the name, whatever was before', LI, false, { ...LI, mmrc: '', followupDate: '' }],
  ['a copy of the chosen visit', { id: 1 }, false, { ...LI, mmrc: 2, fev1: 1.3, fasBdGluMg: '' }],
  ['nothing when the chosen visit is gone', { id: 2 }, true, { certNumId: '', followupDate: '' }],
])('begins with %s', async (_, query, isFirst, record) => {
  const around = { settings: {}, signBookData: {}, userInfo: {} }
  const opened = await openVisit(copdVisit, { type: 'create', ...query }, around)
  expect(opened).toMatchObject({ isFirst, record })
})
