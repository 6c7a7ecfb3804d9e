/** The administrative regions, kept in the database so that a region can be picked without a network. */
import { $toast } from '@/common/toast'
import { initTable, sqlModel } from '@/database/connection'
import { model, type TableRow } from '@/database/schema'
import { runInTransaction } from '@/database/write-queue'

/** A region as the server sends it: the table's columns, written like `parentCode`. */
export interface Region {
  code: string
  [member: string]: unknown
}

const COLUMNS = Object.keys(model.blade_region)
const NUMBER_COLUMNS = ['region_level', 'sort']

function valuesOf(region: Region): unknown[] {
  return COLUMNS.map((column) => {
    const value = region[column.replace(/_./g, (letter) => letter[1]!.toUpperCase())]
    if (NUMBER_COLUMNS.includes(column)) return value === '' ? null : value
    return value ? String(value) : null
  })
}

let syncing = false

/**
 * Puts the given regions in the place of all stored ones, but for those without a code, which nobody could choose. The
 * outcome is told to the doctor, not to the caller.
 */
export async function updateBladeRegionDB(regionList: readonly Region[]): Promise<void> {
  if (syncing) {
    console.warn('【数据同步】>>> 行政区划同步进行中，跳过本次并发调用')
    return
  }
  syncing = true
  try {
    const regions = regionList.filter(({ code }) => code)
    if (!regions.length) throw new Error('没有一个区划有代码')
    await initTable('blade_region')
    await runInTransaction(async (tx) => {
      await tx.execSql('DELETE FROM blade_region')
      await tx.runMany(
        `INSERT OR REPLACE INTO blade_region (${COLUMNS.join()}) VALUES (${COLUMNS.map(() => '?').join()})`,
        regions.map(valuesOf),
      )
    })
    $toast('区划数据更新完成')
  } catch (error) {
    console.error('【数据同步】>>> 行政区划更新失败:', error)
    $toast('区划数据入库失败')
  } finally {
    syncing = false
  }
}

/** The regions below `parentCode`, or the topmost ones for level 0. */
export async function queryRegionData(
  level: number,
  parentCode?: string,
): Promise<{ code: string; name: string }[]> {
  if (level !== 0 && !parentCode) return []
  const [column, value] = level === 0 ? ['region_level', 1] : ['parent_code', parentCode]
  try {
    return await sqlModel(
      `SELECT code, name FROM blade_region WHERE ${column} = ? ORDER BY sort ASC, code ASC`,
      [value],
    )
  } catch (error) {
    console.error('Query Region Data Failed:', error)
    return []
  }
}

/** The codes from the province down to the region; none when the region is unknown. */
export async function getRegionPath(code?: string): Promise<string[]> {
  if (!code) return []
  try {
    const [region] = await sqlModel<TableRow<'blade_region'>>('SELECT * FROM blade_region WHERE code = ?', [
      code,
    ])
    return region ? [...new Set(pathTo(code, region))] : []
  } catch (error) {
    console.error('Get Region Path Failed:', error)
    return []
  }
}

function pathTo(code: string, region: TableRow<'blade_region'>): string[] {
  const { province_code, city_code, district_code, town_code, village_code } = region
  const isBelowVillage = Number(region.region_level) > 5
  const levels = [province_code, city_code, district_code, town_code, village_code, isBelowVillage && code]
  const path = levels.flatMap((level) => level || [])
  if (path.length || !region.ancestors) return path
  return [...region.ancestors.split(',').filter((part) => part && part !== '0'), code]
}
