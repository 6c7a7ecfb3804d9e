/** Records that the server may hold otherwise than this device knows, like those for which it never answered. */
import type { Server } from '@/api/server'
import { recordsOf, text } from '@/common/values'
import { IN_LIST } from '@/database/batches'
import { findBusinessTable } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import { REVERT_MARK, wasMissed } from '@/database/unsent'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { platform } from '@/platform'
import { isAbout } from '@/records/household'
import type { RecordKindName } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored'
import { isSame } from '@/records/versions'
import { isSource } from './another-server/sources'
import { downloadKinds } from './download/kinds'
import { isWhatWasSent } from './likeness'

export interface Attempt {
  /** The row's. */
  id: number
  /** What was sent, but for the pictures, because the doctor may correct it before somebody asks for it. */
  sent: Readonly<StoredRecord>
  /** What a doctor fills in. By these the record is told from a colleague's. */
  fields: readonly string[]
  /** Missing in what earlier versions of the application left, whose records come with every download of the table. */
  kind?: RecordKindName
  /** The server's address and the grid of the record, without which no download can show it. Also missing there. */
  server?: string
  divisionId?: string
}

/** Whether the server's record is the one that was sent. */
export const isSentAs = ({ sent, fields }: Attempt, found: StoredRecord): boolean =>
  isWhatWasSent(Object.fromEntries(fields.map((field) => [field, sent[field]])), found)

/**
 * Whether a download of all records of these grids from this server must have shown the record, if it arrived. Records go
 * to the system server, under whichever of its addresses.
 */
export const isShownBy =
  ({ posturl, addressKey }: Server, grids: ReadonlySet<string>) =>
  ({ server, divisionId }: Attempt): boolean => {
    if (server === undefined) return true
    const isSameServer = server === posturl || (addressKey === 'sysWebUrl' && isSource(server))
    return isSameServer && grids.has(text(divisionId))
  }

/**
 * Why a row isn't sent before the next synchronisation, which ties it to the server's record. Who asks a second time
 * decides: a synchronisation shows only one's own villages.
 *
 * Rows on devices hold these texts and are told by them, so a new wording doesn't know the rows that have the old one.
 */
export const UNTIL_SYNCHRONISED = {
  unclear: '上次上传没有收到答复，服务器上可能已有这条记录，请先同步数据（在登录页）再上传',
  another: '上次上传没有收到答复，服务器上当天已有另一条记录，请先同步数据（在登录页），核对后再上传',
  renumbered: '身份证号更正后尚未同步，服务器上的这条记录可能另有更正，请先同步数据（在登录页）再上传',
  unasked: '没有问到服务器上是否已有这位居民的档案，请稍后再上传',
  unnumbered: '家庭档案还没有编号，需联网与服务器核对个人档案，再重新上传',
  missed: '上次同步时服务器没有返回这条记录，居民可能已转到同事的网格，请核对后再上传',
}

const storageKey = (table: string) => `unansweredUploads_${table}`

/** Earlier versions of the application kept only what a doctor fills in. */
const toAttempt = (stored: Attempt): Attempt => ({
  ...stored,
  fields: stored.fields ?? Object.keys(stored.sent),
})

export const unansweredAttempts = (table: string): Attempt[] =>
  recordsOf<Attempt>(platform.storage.get(storageKey(table))).map(toAttempt)

export const unansweredRows = (table: string): number[] => unansweredAttempts(table).map(({ id }) => id)

/**
 * To be called before the records leave: the application may end before the answer comes. What a row was sent as before
 * counts, too. Answers how to take it back, for when the records can't have left.
 */
export async function expectAnswers(
  table: string,
  attempts: readonly Attempt[],
): Promise<() => Promise<void>> {
  const store = async (waiting: readonly Attempt[]) => {
    platform.storage.set(storageKey(table), waiting)
    await platform.storage.flush()
  }
  const before = unansweredAttempts(table)
  const isAgain = ({ id, sent }: Attempt) => attempts.some((one) => one.id === id && isSame(one.sent, sent))
  await store([...before.filter((attempt) => !isAgain(attempt)), ...attempts])
  return () => store(before)
}

/** What the server holds of the rows is known by now: they can be sent, and say so. */
export async function settleDoubts(table: string, ids: readonly number[]): Promise<void> {
  if (!ids.length) return
  const waiting = unansweredAttempts(table)
  const left = waiting.filter(({ id }) => !ids.includes(id))
  if (left.length < waiting.length) platform.storage.set(storageKey(table), left)
  const mark = findBusinessTable(table)?.hasRevertMark ? REVERT_MARK : undefined
  await runQueuedSqliteWriteStatement(
    `UPDATE ${table} SET reason = iif(reason ${IN_LIST}, '', reason) ${mark ? `, ${mark} = NULL` : ''}
     WHERE id ${IN_LIST} AND (reason ${IN_LIST} ${mark ? `OR ${mark} IS NOT NULL` : ''})`,
    [Object.values(UNTIL_SYNCHRONISED), ids, Object.values(UNTIL_SYNCHRONISED)],
  )
}

/**
 * Records that were uploaded already wait again once their resident has got another ID number. Nothing else of them is
 * new, and a colleague may have corrected what they say.
 */
export async function expectCorrections(tx: Tx, certNumId: unknown): Promise<void> {
  for (const { entry, covers } of downloadKinds) {
    const { table } = entry
    if (table === 'profile') continue
    // Whoever mistyped it and has put it right since has changed nothing.
    await tx.execSql(
      `UPDATE ${table} SET uploadStatus = '已上传', serverData = NULL, reason = ''
       WHERE ${isAbout(entry)} AND uploadStatus = '未上传' AND data = serverData
         AND NOT ${wasMissed(entry)} AND id NOT ${IN_LIST}`,
      [certNumId, unansweredRows(table)],
    )
    if (!covers) continue
    await tx.execSql(
      `UPDATE ${table} SET reason = ?2 WHERE ${isAbout(entry)} AND ${covers} AND uploadStatus = '未上传' AND serverData IS NOT NULL`,
      [certNumId, UNTIL_SYNCHRONISED.renumbered],
    )
  }
}
