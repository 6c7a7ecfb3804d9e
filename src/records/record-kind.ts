import type { SetOptions } from '@/config/types'
import type { BusinessTableName } from '@/database/business-tables'
import type { ExamListKey } from '@/database/exams'
import type { SpecialArchiveKey } from '@/database/special-archives'

export interface Disease {
  /** Identifies the disease in the medical history of an archive. */
  code: string
  name: string
  /** Population class of residents with this disease. */
  popClass: string
}

export const DISEASES = {
  hypertension: { code: '0202', name: '高血压', popClass: '05' },
  diabetes: { code: '0203', name: '糖尿病', popClass: '06' },
  copd: { code: '0204', name: '慢阻肺', popClass: '15' },
} as const satisfies Record<string, Disease>

/** The cards on the home page that open a menu of records. */
export type MenuName = 'checkups' | 'constitutions' | 'followUps' | 'contracts'

interface MenuEntry {
  /** Identifies the entry within its menu. */
  type: string
  name: string
  /** The entry is shown only if this setting is on. */
  ifSet?: keyof SetOptions
}

/** Maps the server's keys to local ones. */
type ServerKeyMap = Readonly<Record<string, string>>

/** Loads a part of the module when it is needed. `KindsWithLoader` declares what it returns. */
type ModuleLoader = () => Promise<unknown>

/**
 * Describes a kind of records. Each module defines its own in `registration.ts`, and pages, menus and uploads are
 * created from it.
 */
export interface RecordKind {
  /** As the doctor reads it, such as "个人档案". */
  name: string
  /** A shorter name for lists of visits, without the word "随访". */
  short?: string
  /** Undefined for special archives and exams, which are lists in storage. */
  table?: BusinessTableName
  storedAs?: SpecialArchiveKey
  /** The list in storage with the urine tests or ECG records. */
  examsIn?: ExamListKey
  /** Value of the column `type`, if the table contains several kinds. */
  type?: number
  disease?: Disease

  /** Address of the page for a single record. */
  page: string
  showPage?: ModuleLoader
  /** Title of the page, if it differs from `name`. */
  title?: string
  /** Title of the page while it shows a resident's record, if it differs from `title`. */
  detailTitle?: string
  /** Address of the page that lists all records. */
  list?: string
  showList?: ModuleLoader
  listTitle?: string
  /** Key of the server's permissions for the buttons in the list. */
  buttons?: string
  /** The doctor may open the list even if the server sends no permission for it. */
  isOpenByDefault?: true
  /** Address of the list whose permission also applies to this kind. */
  allowedWith?: string

  /**
   * The home page's card whose menu the record's page shows. By default, it shows the menu of the page from which the
   * record was opened.
   */
  menu?: MenuName
  menus?: Partial<Record<MenuName, MenuEntry>>
  /**
   * Finds the resident's record of this kind when the doctor comes from another record. Menu entries refer to it by
   * `key`.
   */
  way?: { key: string; find: ModuleLoader }
  /** Kinds with a tab are shown side by side, in the order of `place`. */
  tab?: {
    place: number
    name: string
    /** Storage key of the draft that is kept while the doctor works on another tab. */
    draftKey: string
  }

  /** Loads the import mapping of a kind of visit. */
  imports?: ModuleLoader

  upload?: ModuleLoader
  /**
   * Place in the upload of all records, "一键上传". `value` identifies the option, `turn` is the order of sending, and
   * `title` replaces `name`.
   */
  amongAll?: { value: number; turn: number; title?: string }
  /**
   * Keys that have another name on the server. They are translated when a record is received or sent, so all other code
   * uses the local keys.
   */
  serverNames?: {
    both?: ServerKeyMap
    /** Only for received records. In sent ones, the server accepts the local keys. */
    given?: ServerKeyMap
    /**
     * Only for received records of some servers. Other servers use these keys for something else, so they stay in the
     * record.
     */
    instead?: ServerKeyMap
    /** Only for sent records. In received ones, the server uses the local keys. */
    taken?: ServerKeyMap
  }
}
