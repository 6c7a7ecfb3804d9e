/** Collects the state of the running application as a report, which the doctor can send to support staff. */
import dayjs from 'dayjs'
import { maskPersonalData } from '@/common/mask'
import { getConfigCacheStats } from '@/config/cache'
import { getDatabaseHealth } from '@/database/health/report'
import { getStallText } from '@/guards/measuring/stalls'
import { getDiagnostics } from '@/guards/measuring/stuck-overlays'
import { getOverlayGuardState } from '@/guards/overlays'
import { readJsHeapInfo } from '@/guards/readings'
import { fileLogger } from '@/logging/file-logger'
import { getPageStack } from '@/navigation/page-stack'
import { platform } from '@/platform'

/** Returns a text such as "1.5MB", or "-" if the size is unknown. */
export const fmtMB = (bytes: number | undefined): string =>
  bytes ? `${(bytes / 1_048_576).toFixed(1)}MB` : '-'

/**
 * Waits for the storage size and the database health one after the other. If the size can't be
 * read, it becomes 0, which `fmtMB` shows as "-". An error from `getDatabaseHealth` isn't caught
 * here and rejects the whole snapshot.
 */
export async function collectSnapshot() {
  const { depth, paths } = getPageStack()
  return {
    at: dayjs().format('YYYY-MM-DD HH:mm:ss'),
    stackDepth: depth,
    stackPaths: paths,
    memMB: fmtMB(readJsHeapInfo()?.usedBytes),
    stall: getStallText(3),
    freeze: getDiagnostics(),
    overlay: getOverlayGuardState(),
    configCache: getConfigCacheStats(),
    storage: {
      keys: platform.storage.keys().length,
      usedMB: fmtMB(await platform.storage.usedBytes().catch(() => 0)),
    },
    db: await getDatabaseHealth(),
  }
}
/**
 * Derived from the collector, so a field added there is at once available to the formatters below.
 */
export type PerformanceSnapshot = Awaited<ReturnType<typeof collectSnapshot>>

/** Sections of the popup and the report, in this order. */
const SECTION_FORMATTERS: Record<string, (snapshot: PerformanceSnapshot) => string[]> = {
  页面: ({ stackDepth, stackPaths }) => [`页面栈 ${stackDepth} 层`, ...stackPaths],
  // Reads "JS 堆 -" where the platform gives no heap size.
  内存: ({ memMB }) => [`JS 堆 ${memMB}`],
  主线程停顿: ({ stall }) => [stall],
  // Combines two sources: `overlay` describes the overlay that is active now and the number closed
  // automatically, while `freeze` adds the conclusion and the last touch.
  遮罩: ({ overlay, freeze }) => [
    freeze.结论提示,
    `当前遮罩：${overlay.active ? `「${overlay.title}」已持续 ${overlay.heldMs}ms` : '无'}`,
    `自动解除 ${overlay.autoClosed} 次，最近一次触摸：${freeze.最近一次触摸}`,
    `覆盖盲区：${overlay.覆盖盲区.join('、')}`,
  ],
  // Unpacks the storage load from `freeze`. The keys with the highest total time follow, one per
  // line.
  同步存储: ({ freeze: { 同步存储: load } }) => [
    `上一秒 ${load.上一秒读} 次读 ${load.上一秒读耗时ms}ms，${load.上一秒写} 次写 ${load.上一秒写耗时ms}ms`,
    `历史峰值 ${load.历史峰值ms每秒}ms/秒，压力告警 ${load.压力告警次数} 次`,
    ...load.本次运行累计耗时最高的key.map(({ key, ms, 次数 }) => `${key} ${ms}ms / ${次数} 次`),
  ],
  配置缓存: ({ configCache }) => [
    `命中率 ${configCache.命中率}%（命中 ${configCache.命中缓存}，读取 ${configCache.真实同步读}）`,
  ],
  本机存储: ({ storage }) => [`${storage.keys} 项，应用共占用 ${storage.usedMB}`],
  // A negative count marks a table that couldn't be counted, so it must not be shown as a number
  // of records.
  数据库: ({ db }) => [
    `文件大小 ${db.fileSize}`,
    ...db.tables.map(({ label, count }) => `${label} ${count < 0 ? '无法统计' : `${count} 条`}`),
  ],
}

/**
 * Masks the joined text of a section, so a new formatter needs no masking of its own. Titles stay
 * unmasked, because they are the fixed keys above.
 */
export const getSnapshotSections = (snapshot: PerformanceSnapshot) =>
  Object.entries(SECTION_FORMATTERS).map(([title, describe]) => ({
    title,
    text: maskPersonalData(describe(snapshot).join('\n')),
  }))

/**
 * Builds on the masked sections, so popup and report show the same text. Only the time and the
 * fixed headings are added without masking.
 */
export function formatSnapshot(snapshot: PerformanceSnapshot): string {
  const sections = getSnapshotSections(snapshot).map(({ title, text }) => `【${title}】\n${text}`)
  return ['===== 随访 App 性能诊断报告 =====', snapshot.at, ...sections, '===== 报告结束 ====='].join('\n')
}

/**
 * Writes the text as it is given. Pass the result of `formatSnapshot`, which is already masked.
 */
export const persistReport = (report: string): void => fileLogger.writeAlways('PERF', 'SNAPSHOT', { report })
