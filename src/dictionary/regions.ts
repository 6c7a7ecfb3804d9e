/** Administrative regions, stored in the database so that the doctor can select one offline. */
import { $toast } from '@/common/toast'
import { initTable, sqlModel } from '@/database/connection'
import { databaseSchema, type TableRow } from '@/database/schema'
import { runInTransaction } from '@/database/write-queue'

/** A region from the server. Its keys are the table's columns in camel case, such as `parentCode`. */
export interface Region {
  code: string
  [member: string]: unknown
}

const REGION_COLUMNS = Object.keys(databaseSchema.blade_region)
const NUMERIC_REGION_COLUMNS = ['region_level', 'sort']

function getRegionColumnValues(region: Region): unknown[] {
  return REGION_COLUMNS.map((column) => {
    const value = region[column.replace(/_./g, (letter) => letter[1]!.toUpperCase())]
    if (NUMERIC_REGION_COLUMNS.includes(column)) return value === '' ? null : value
    return value ? String(value) : null
  })
}

let isUpdatingRegions = false

/**
 * Replaces all stored regions. Skips regions without a code, because they can't be selected. Shows the doctor a message
 * in place of throwing an error.
 */
export async function updateBladeRegionDB(regionList: readonly Region[]): Promise<void> {
  if (isUpdatingRegions) {
    console.warn('【数据同步】>>> 行政区划同步进行中，跳过本次并发调用')
    return
  }
  isUpdatingRegions = true
  try {
    const regions = regionList.filter(({ code }) => code)
    if (!regions.length) throw new Error('没有一个区划有代码')
    await initTable('blade_region')
    await runInTransaction(async (tx) => {
      await tx.execSql('DELETE FROM blade_region')
      await tx.runMany(
        `INSERT OR REPLACE INTO blade_region (${REGION_COLUMNS.join()}) VALUES (${REGION_COLUMNS.map(() => '?').join()})`,
        regions.map(getRegionColumnValues),
      )
    })
    $toast('区划数据更新完成')
  } catch (error) {
    console.error('【数据同步】>>> 行政区划更新失败:', error)
    $toast('区划数据入库失败')
  } finally {
    isUpdatingRegions = false
  }
}

/** Returns the top regions for level 0, and the regions below `parentCode` for any other level. */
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

/** Returns the codes from the province down to the region, or an empty list for an unknown region. */
export async function getRegionPath(code?: string): Promise<string[]> {
  if (!code) return []
  try {
    const [region] = await sqlModel<TableRow<'blade_region'>>('SELECT * FROM blade_region WHERE code = ?', [
      code,
    ])
    return region ? [...new Set(buildRegionPath(code, region))] : []
  } catch (error) {
    console.error('Get Region Path Failed:', error)
    return []
  }
}

function buildRegionPath(code: string, region: TableRow<'blade_region'>): string[] {
  const { province_code, city_code, district_code, town_code, village_code } = region
  const isBelowVillage = Number(region.region_level) > 5
  const levelCodes = [
    province_code,
    city_code,
    district_code,
    town_code,
    village_code,
    isBelowVillage && code,
  ]
  const path = levelCodes.flatMap((levelCode) => levelCode || [])
  if (path.length || !region.ancestors) return path
  return [...region.ancestors.split(',').filter((part) => part && part !== '0'), code]
}
