import { uploadHealthDataOnce } from '@/api/endpoints'
import { isBlank, isRecord } from '@/common/values'
import { getServerId, parseRecord, type StoredRecord } from '@/records/stored-record'
import { useAppStore } from '@/store/app'
import { examinationUploadParts } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'
import { checkupSections, findDamagedSections, isBlankRow, withUniqueIds } from './record'

/** Parts of a section in which the server expects all lists as comma-separated texts. */
const PARTS_WITH_JOINED_LISTS = ['comSymptom', 'lifeDrinkWine', 'lifeEatHabits', 'peOrgan', 'peAbdomen']
const JOINED_LIST_KEYS = new Set([
  'healthGuide',
  'riskControl',
  ...['cerebrovascular', 'eye', 'chronic', 'heart', 'kidney', 'vascular'].map((group) => `${group}Disease`),
])

const joinLists = (record: StoredRecord, shouldJoin: (key: string) => boolean): StoredRecord =>
  Object.fromEntries(
    Object.entries(record).map(([key, value]) => {
      if (Array.isArray(value) && shouldJoin(key)) return [key, value.join()]
      return [
        key,
        isRecord(value) && PARTS_WITH_JOINED_LISTS.includes(key) ? joinLists(value, () => true) : value,
      ]
    }),
  )

/** Replaces the assessor with the doctor who uploads the check-up. */
function withAssessor(section: StoredRecord): StoredRecord {
  const { name = '', doctorNo = '' } = useAppStore().userInfo.doctorInfo ?? {}
  if (!doctorNo || !isRecord(section.comCheck)) return section
  return { ...section, comCheck: { ...section.comCheck, assesDocId: doctorNo, assesDoc: name } }
}

/**
 * Omits the day, the doctor and the score of a self-care assessment without answers. Otherwise it would look completed.
 */
function omitUnansweredAssessment(section: StoredRecord): StoredRecord {
  const { assesDoc, assesDocId, assessTime, totolScore, ...answers } = section
  return Object.values(answers).every(isBlank) ? answers : section
}

/**
 * Hospital stays with an `id` are sent even if the doctor has cleared them. Otherwise the server would keep their former
 * content.
 */
const isSavedStay = ({ id, hospType }: StoredRecord) => !isBlank(id) && !isBlank(hospType)

/** Omits blank rows, such as the one prepared for the first drug. The server would store them. */
const omitBlankRows = (section: StoredRecord): StoredRecord =>
  Object.fromEntries(
    Object.entries(section).map(([key, value]) => [
      key,
      Array.isArray(value) && value.every(isRecord)
        ? withUniqueIds(value).filter((row) => !isBlankRow(row) || isSavedStay(row))
        : value,
    ]),
  )

function toUploadItem({ is_deleted: _, delete_time: __, log_data: ___, ...row }: StoredRecord): StoredRecord {
  const sectionEntries = checkupSections.map((name) => {
    const section = parseRecord(row[name])
    if (!section) return [name, null]
    const joinedSection = omitUnansweredAssessment(joinLists(section, (key) => JOINED_LIST_KEYS.has(key)))
    return [name, omitBlankRows(withAssessor(joinedSection))]
  })
  return { ...row, ...Object.fromEntries(sectionEntries) }
}

export const checkupUpload: UploadKind = {
  ...examinationUploadParts,
  send: uploadHealthDataOnce,
  list: 'pushDatas',
  isDamaged: (row) => findDamagedSections(row).length > 0,
  toItem: toUploadItem,
  takeOver: ({ barcodeNum }) => ({ barcodeNum: getServerId({ id: barcodeNum }) }),
}
