/** The lists of urine tests and ECG records. The latest exam comes last. */

import { includesName } from '@/common/text'
import { $toast } from '@/common/toast'
import { toText } from '@/common/values'
import { type ExamEntry, getExamRecord, readExams, updateExams } from '@/database/exams'
import ExamCell from '@/lists/cells/ExamCell.vue'
import ResidentCell from '@/lists/cells/ResidentCell.vue'
import { NO_FILTER, uploadStatusList } from '@/lists/common-filters'
import type { ListConfig, ListRow } from '@/lists/types'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { deleteExamPicture } from '@/records/exam-pictures'
import { recordKinds } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored-record'
import { uploadRecords } from '@/upload/upload'
import { ECG_RESULT_TEXTS } from './upload'

/**
 * Joins the list entry, which supplies number, day, status and reason, with the stored record,
 * which supplies the name, the ID card number and the ECG result.
 */
export interface ExamRow extends ListRow {
  /**
   * Has the same text as barcodeNum. Deletion finds the list entry by it.
   */
  id: string
  barcodeNum: string
  /** The result of an ECG, "正常" or "异常". */
  result: string | undefined
  /**
   * Only the day, cut from a text such as "2026-03-05 12:00:00". With the time left on, an exam on
   * the last day of a range would compare as later than that day and drop out.
   */
  examDate: string
  statusName: string
  reason: string
  record: StoredRecord
}

/**
 * Without days, load falls back to "" and "9999". Every date text that starts with a year sorts
 * between them, and so does a missing date.
 */
const EMPTY_DAY_RANGE: readonly string[] = []
const defaultFilters = { searchText: '', uploadStatus: NO_FILTER, daterange: EMPTY_DAY_RANGE }

export type ExamListConfig = ListConfig<ExamRow, typeof defaultFilters>

export function createExamListConfig(
  kind: 'urineTest' | 'ecgRecord',
  actions: ExamListConfig['actions'],
): ExamListConfig {
  const { examsIn: examListKey, page, name } = recordKinds[kind]

  function toRow(entry: ExamEntry): ExamRow {
    const record = getExamRecord(examListKey, entry)
    return {
      id: toText(entry.barcodeNum),
      barcodeNum: toText(entry.barcodeNum),
      result: ECG_RESULT_TEXTS[toText(record.electrocardiogramResult)],
      residentName: toText(record.residentName),
      certNumId: toText(record.certNumId),
      examDate: toText(entry.examDate).slice(0, 10),
      statusName: entry.statusName,
      reason: entry.reason,
      record,
    }
  }

  async function handleDel({ id, record }: ExamRow): Promise<void> {
    const question = { title: '提示', content: '确认删除该条信息吗？', destroys: true }
    if (!(await platform.feedback.ask(question))) return
    // The entry goes first and the picture second. If deleting the picture fails, the exam is
    // already off the list, but neither the message nor the refresh follows.
    updateExams(examListKey, (entry) => (toText(entry.barcodeNum) === id ? undefined : entry))
    await deleteExamPicture(record.pictPath)
    $toast('删除成功!')
    platform.events.emit('refresh', { refresh: true })
  }

  return {
    filters: defaultFilters,
    controls: [
      { control: 'choice', field: 'uploadStatus', options: uploadStatusList },
      { control: 'days', field: 'daterange', label: '体检日期' },
    ],
    // Days are compared as text, which works because year, month and day have fixed widths. Once a
    // first day is chosen, exams without a date are left out.
    async load({ searchText, uploadStatus, daterange: [firstDay = '', lastDay = '9999'] }, { number, size }) {
      // Each entry becomes a row before filtering, since the name and ID card number come from its
      // record.
      const matchingRows = readExams(examListKey)
        .map(toRow)
        .filter(
          ({ residentName, certNumId, id, statusName, examDate }) =>
            [residentName, certNumId, id].some((value) => value && includesName(value, searchText)) &&
            (uploadStatus === NO_FILTER || statusName === uploadStatus) &&
            firstDay <= examDate &&
            examDate <= lastDay,
        )
      // Pages count from 1: page 2 with a size of 200 takes the rows at index 200 to 399. The
      // total covers all matches, not just this page.
      return {
        rows: matchingRows.slice((number - 1) * size, number * size),
        total: matchingRows.length,
        listed: matchingRows.length,
      }
    },
    // One page has room for a whole village, which is examined in one morning and uploaded at once.
    pageSize: 200,
    countText: (total) => `共 ${total} 份${name}`,
    columns: [
      { title: '姓名', cell: ResidentCell, card: 'left' },
      { title: `${name}：状态 / 日期 / 编号`, cell: ExamCell },
    ],
    toolbar: { create: { label: `新建${name}`, icon: 'plus', run: () => $goLevel2(page) } },
    actions: { ...actions, handleDel },
    ticks: {},
    upload: (rows) => uploadRecords(kind, rows),
    asksInputter: false,
    asksAddress: kind === 'urineTest',
    emptyHint: `保存的${name}会显示在这里`,
  }
}
