import { uploadHealthDataOnce } from '@/api/endpoints'
import { isBlank, isRecord } from '@/common/values'
import { getServerId, parseRecord, type StoredRecord } from '@/records/stored'
import { useAppStore } from '@/store/app'
import { examinationParts } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'
import { checkupSections, findDamagedSections, isBlankRow, withUniqueIds } from './record'

/** Parts of the sections in which the server wants several choices as one text. */
const WITH_CHOICES = ['comSymptom', 'lifeDrinkWine', 'lifeEatHabits', 'peOrgan', 'peAbdomen']
const LISTS = new Set([
  'healthGuide',
  'riskControl',
  ...['cerebrovascular', 'eye', 'chronic', 'heart', 'kidney', 'vascular'].map((organ) => `${organ}Disease`),
])

const joined = (record: StoredRecord, joins: (key: string) => boolean): StoredRecord =>
  Object.fromEntries(
    Object.entries(record).map(([key, value]) => {
      if (Array.isArray(value) && joins(key)) return [key, value.join()]
      return [key, isRecord(value) && WITH_CHOICES.includes(key) ? joined(value, () => true) : value]
    }),
  )

/** The doctor who uploads it has assessed it, as far as the server knows. */
function withAssessor(section: StoredRecord): StoredRecord {
  const { name = '', doctorNo = '' } = useAppStore().userInfo.doctorInfo ?? {}
  if (!doctorNo || !isRecord(section.comCheck)) return section
  return { ...section, comCheck: { ...section.comCheck, assesDocId: doctorNo, assesDoc: name } }
}

/** Nobody has made a self-care assessment without answers, whatever its day, its doctor and a score of 0 say. */
function withoutUnmade(section: StoredRecord): StoredRecord {
  const { assesDoc, assesDocId, assessTime, totolScore, ...answers } = section
  return Object.values(answers).every(isBlank) ? answers : section
}

/** The server has to hear of a stay that was emptied, or it would keep it. */
const isEmptied = ({ id, hospType }: StoredRecord) => !isBlank(id) && !isBlank(hospType)

/** The server would take the row that waits for a first drug for one. */
const withoutBlankRows = (section: StoredRecord): StoredRecord =>
  Object.fromEntries(
    Object.entries(section).map(([key, value]) => [
      key,
      Array.isArray(value) && value.every(isRecord)
        ? withUniqueIds(value).filter((row) => !isBlankRow(row) || isEmptied(row))
        : value,
    ]),
  )

function toItem({ is_deleted: _, delete_time: __, log_data: ___, ...row }: StoredRecord): StoredRecord {
  const sections = checkupSections.map((name) => {
    const section = parseRecord(row[name])
    if (!section) return [name, null]
    const said = withoutUnmade(joined(section, (key) => LISTS.has(key)))
    return [name, withoutBlankRows(withAssessor(said))]
  })
  return { ...row, ...Object.fromEntries(sections) }
}

export const checkupUpload: UploadKind = {
  ...examinationParts,
  send: uploadHealthDataOnce,
  list: 'pushDatas',
  isDamaged: (row) => findDamagedSections(row).length > 0,
  toItem,
  takeOver: ({ barcodeNum }) => ({ barcodeNum: getServerId({ id: barcodeNum }) }),
}
