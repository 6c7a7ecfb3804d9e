/*
 * Tests the diagnostics functions for reading, masking and rebuilding tables against a test
 * platform. Each test starts with a newly opened database that holds two tables with a model, so
 * the expected lists of tables and counts depend on this setup.
 */
import { beforeEach, expect, it } from 'vitest'
import { addModel, createIndex, dropIndex, initTable, openDatabase, sqlModel } from '@/database/connection'
import { execSql } from '@/database/operations'
import { rebuildTable } from '@/database/rebuild-table'
import { installTestPlatform } from '@/platform/testing'
import { formatWithoutSecrets } from './format-without-secrets'
import { canRebuild, describeTableLoss, readIndexes, readTables } from './schema-objects'
import { readTablePage, readTablesWithCounts } from './tables'

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  await initTable('profile')
  await initTable('system_config')
})

it('finds rows by any text, even with SQL characters, and returns ten per page', async () => {
  // The first 12 of the 23 residents match the later search. The apostrophe in their name would
  // end an SQL string if the search text were put into the statement.
  const archives = Array.from({ length: 23 }, (_, i) => ({ residentName: i < 12 ? "O'Neil" : '王桂兰' }))
  await addModel('profile', archives)
  await addModel('system_config', { config_key: 'a', config_value: '{}' })
  expect(await readTablesWithCounts()).toEqual([
    { name: 'profile', count: 23 },
    { name: 'system_config', count: 1 },
  ])

  // With ten rows per page, the second page holds the remaining 2 of the 12 matches.
  const { columns, rows, total } = await readTablePage('profile', "O'N", 2)
  expect([columns[0], rows.length, total]).toEqual(['id', 2, 12])
  expect(await readTablePage('profile', "' OR 1=1 --", 1)).toMatchObject({ rows: [], total: 0 })
  // This table has none of the searchable columns, so the search is ignored and its one row is
  // still counted.
  expect(await readTablePage('system_config', 'nothing', 1)).toMatchObject({ total: 1 })
})

it.each([
  [
    'a record',
    'loginInfo',
    { account: 'demo', passwordMd5: 'abc' },
    '{"account":"demo","passwordMd5":"***"}',
  ],
  ['a column of JSON', 'config_value', '{"passwordMd5":"abc"}', '{"passwordMd5":"***"}'],
  ['a key with a secret', 'userToken', 'abc', '***'],
  ['a photograph', 'photo', `data:image/jpeg;base64,${'A'.repeat(100)}`, 'data:image/jpeg;base64,…'],
])('hides secrets and pictures in %s', (_case, name, value, text) => {
  expect(formatWithoutSecrets(name, value)).toBe(text)
})

it('empties and recreates a table with its indexes, or changes nothing if that fails', async () => {
  await createIndex('profile', 'profile_name', ['residentName'])
  await execSql('CREATE TABLE audit_log (id)')
  await addModel('profile', [
    { uploadStatus: '已上传' },
    { uploadStatus: '未上传' },
    { uploadStatus: '未上传', is_deleted: 1 },
  ])
  // All three rows count as lost, but the deleted one doesn't count as unsent, which leaves 1.
  expect(await describeTableLoss('profile')).toContain('3 条记录将从本机删除，不能恢复。其中 1 条还没有上传')

  // The model doesn't know this column, so the recreated table lacks it and its index can't be
  // created again. The three rows must survive this failure.
  await execSql('ALTER TABLE profile ADD COLUMN unknown')
  await createIndex('profile', 'profile_unknown', ['unknown'])
  await expect(rebuildTable('profile')).rejects.toThrow('no such column')
  expect(await readTablesWithCounts()).toContainEqual({ name: 'profile', count: 3 })

  await dropIndex('profile_unknown')
  await rebuildTable('profile')
  expect(await readTablesWithCounts()).toContainEqual({ name: 'profile', count: 0 })
  expect(await readIndexes()).toMatchObject([{ name: 'profile_name', tbl_name: 'profile' }])

  const rebuildableTables = (await readTables()).filter(canRebuild).map(({ name }) => name)
  expect(rebuildableTables.sort()).toEqual(['profile', 'system_config'])
  await expect(rebuildTable('audit_log')).rejects.toThrow('请定义model')
  // The query would fail if the rejected rebuild had dropped the table.
  expect(await sqlModel('SELECT * FROM audit_log')).toEqual([])
})
