/**
 * Stores the structure of the database outside of its file. If the definitions in the file are damaged, the rows are
 * still there, but only this copy tells which table they belong to.
 */
import { type DatabaseStructure, platform } from '@/platform'
import { sqlModel } from '../connection'

const STRUCTURE_BACKUP_KEY = 'databaseStructure'

/**
 * Call it after every change of the structure. Never fails, because the copy is only needed if the file is damaged
 * later.
 */
export async function backUpDatabaseStructure(): Promise<void> {
  try {
    const [size] = await sqlModel<{ page_size: number }>('PRAGMA page_size')
    const definitions = await sqlModel<DatabaseStructure['definitions'][number]>(
      'SELECT type, name, rootpage AS rootPage, sql FROM sqlite_schema WHERE sql IS NOT NULL',
    )
    platform.storage.set(STRUCTURE_BACKUP_KEY, { pageSize: size!.page_size, definitions })
  } catch (error) {
    console.warn('数据库结构未能另存', error)
  }
}

export const readDatabaseStructureBackup = () =>
  platform.storage.get(STRUCTURE_BACKUP_KEY) as DatabaseStructure | undefined
