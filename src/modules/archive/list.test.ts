/*
 * Checks readArchives against a real query on a database prepared for the test platform. Six
 * archives are stored once before the tests, and the tests only read them, so they can share the
 * rows and run in any order. Each filter case compares the ids in their listed order as well as
 * the total, and a last test checks the displayed names and missing fields.
 */
import { beforeAll, expect, it } from 'vitest'
import { addModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { installTestPlatform } from '@/platform/testing'
import { type ArchiveFilters, defaultArchiveFilters, readArchives } from './list-rows'

const commonColumns = { uploadStatus: '未上传', divisionId: '01' }

beforeAll(async () => {
  installTestPlatform()
  await prepareDatabase()
  // Archive 3 has the code '15', which must not match '05' or '06', and its data can't be parsed.
  // Archives 4 and 5 have no rate. Archive 6 would match the filters for disease and completeness,
  // but is marked as deleted and must never appear.
  const archives = [
    {
      ...commonColumns,
      id: 1,
      residentName: '张三',
      specPopClass: '02,05',
      compeleteRate: '100',
      data: '{"phoneNum":""}',
    },
    {
      ...commonColumns,
      id: 2,
      residentName: '古丽·𬭎宇',
      specPopClass: '06',
      compeleteRate: '100.00',
      data: '{}',
    },
    {
      ...commonColumns,
      id: 3,
      residentName: '王五',
      specPopClass: '15',
      compeleteRate: '87',
      data: 'unreadable',
    },
    {
      ...commonColumns,
      id: 4,
      residentName: '',
      specPopClass: null,
      compeleteRate: '',
      data: '{"realName":"赵六"}',
    },
    { ...commonColumns, id: 5, residentName: null, specPopClass: null, compeleteRate: null, data: null },
    {
      ...commonColumns,
      id: 6,
      residentName: '钱七',
      specPopClass: '05',
      compeleteRate: '100',
      data: '{}',
      is_deleted: 1,
    },
  ]
  // The id becomes the last digit of the ID number, so '10023' finds only archive 3. The negated
  // id as time makes archive 1 (-1) the latest and archive 5 (-5) the oldest listed one.
  await addModel(
    'profile',
    archives.map((archive) => ({
      ...archive,
      certNumId: `11010519491231002${archive.id}`,
      lastTime: -archive.id,
    })),
  )
})

/**
 * A page of 20 rows holds all the archives, so the total must equal the number of returned rows.
 */
const readRows = (filters: Partial<ArchiveFilters>) =>
  readArchives({ ...defaultArchiveFilters, ...filters }, { number: 1, size: 20 })

it.each<[string, Partial<ArchiveFilters>, number[]]>([
  ['all archives, the latest first', {}, [1, 2, 3, 4, 5]],
  ['a name with a dot and a rare character', { searchText: '丽.𬭎' }, [2]],
  ['a part of an ID number', { searchText: '10023' }, [3]],
  ['residents with a disease', { specPopClass: '1' }, [1]],
  ['residents with either of two diseases', { specPopClass: '3' }, [1, 2]],
  ['complete archives, with a stored completeness of 100 or 100.00', { ziliaoStatus: '1' }, [1, 2]],
  ['incomplete archives with a stored completeness', { ziliaoStatus: '2' }, [3]],
  ['no archives in another grid', { divisionId: '02' }, []],
])('finds %s', async (_, filters, ids) => {
  const { rows, total } = await readRows(filters)
  expect(rows.map(({ id }) => id)).toEqual(ids)
  expect(total).toBe(ids.length)
})

it('shows the resident’s name and the missing fields of each archive', async () => {
  const { rows } = await readRows({})
  expect(rows.map(({ residentName }) => residentName)).toEqual([
    '张三',
    '古丽·𬭎宇',
    '王五',
    '赵六',
    '(姓名缺失)',
  ])
  // Archive 1 stores an empty `phoneNum`, which is reported as missing. The form '{}' of archive 2
  // lacks the key altogether and reports nothing.
  expect(rows.map(({ missingFields }) => missingFields)).toEqual([['本人电话'], [], [], [], []])
})
