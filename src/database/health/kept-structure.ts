/**
 * What the database consists of, kept outside of its file. When damage hits the place where the file says so, its rows
 * are still there, but nothing in the file tells whose they are.
 */
import { type DatabaseStructure, platform } from '@/platform'
import { sqlModel } from '../connection'

const KEY = 'databaseStructure'

/** After every change of it. Never fails: it only matters when damage follows. */
export async function backUpDatabaseStructure(): Promise<void> {
  try {
    const [size] = await sqlModel<{ page_size: number }>('PRAGMA page_size')
    const definitions = await sqlModel<DatabaseStructure['definitions'][number]>(
      'SELECT type, name, rootpage AS rootPage, sql FROM sqlite_schema WHERE sql IS NOT NULL',
    )
    platform.storage.set(KEY, { pageSize: size!.page_size, definitions })
  } catch (error) {
    console.warn('数据库结构未能另存', error)
  }
}

export const readDatabaseStructureBackup = () => platform.storage.get(KEY) as DatabaseStructure | undefined
