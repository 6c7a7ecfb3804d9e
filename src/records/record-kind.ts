import type { SetOptions } from '@/config/types'
import type { BusinessTableName } from '@/database/business-tables'
import type { ExamListKey } from '@/database/exam-entries'
import type { SpecialArchiveKey } from '@/database/special-archives'

export interface Disease {
  /** In the history of a resident's archive. */
  code: string
  name: string
  /** The class of the population that its patients belong to. */
  popClass: string
}

export const DISEASES = {
  hypertension: { code: '0202', name: '高血压', popClass: '05' },
  diabetes: { code: '0203', name: '糖尿病', popClass: '06' },
  copd: { code: '0204', name: '慢阻肺', popClass: '15' },
} as const satisfies Record<string, Disease>

/** The cards of the home page whose menus hold records. */
export type MenuName = 'checkups' | 'constitutions' | 'followUps' | 'contracts'

interface MenuLine {
  /** Tells the entries of a menu apart. */
  type: string
  name: string
  /** Offered only where this setting is on. */
  ifSet?: keyof SetOptions
}

/** The server's name for a field to ours. */
type Names = Readonly<Record<string, string>>

/** Fetches what belongs to the module alone, when it is needed. Whoever calls it says what it has to be. */
type Loader = () => Promise<unknown>

/**
 * What the application has to know of a kind of records, and where it finds the rest. Each module says it in its
 * `registration.ts`; pages, menus, uploads and whatever else goes over all kinds follow from there.
 */
export interface RecordKind {
  /** What doctors call a record. */
  name: string
  /** Among other visits, where "随访" goes without saying. */
  short?: string
  /** Its table; special archives wait in a list in storage instead. */
  table?: BusinessTableName
  storedAs?: SpecialArchiveKey
  /** The list in storage that holds urine tests or ECG records. */
  examsIn?: ExamListKey
  /** The value of the column `type`, in the table that holds several kinds. */
  type?: number
  disease?: Disease

  /** The address of the page with one record. */
  page: string
  showPage?: Loader
  /** What the page is called, if not by the name. */
  title?: string
  /** What the header calls it while it shows a resident's record, if not by its title. */
  detailTitle?: string
  /** The address of the page with all records. */
  list?: string
  showList?: Loader
  listTitle?: string
  /** Under which the server grants the buttons of the list. */
  buttons?: string
  /** Accounts about which the server says nothing may open the list. */
  isOpenByDefault?: true
  /** The address of the list with which the server allows a kind that not every doctor records. */
  allowedWith?: string

  /** The card whose menu the record's page shows; that of the page it was opened from when left out. */
  menu?: MenuName
  menus?: Partial<Record<MenuName, MenuLine>>
  /** From another record of the resident to the one of this kind. Menu entries name it by the key. */
  way?: { key: string; find: Loader }
  /** Pages and lists of the kinds with a tab stand beside each other, in this order and under these names. */
  tab?: {
    place: number
    name: string
    /** In storage, where a record that isn't saved waits while the doctor is on a tab beside it. */
    draftKey: string
  }

  /** Where its values stand that visits take over from each other. */
  imports?: Loader

  /** How the records go to the server. */
  upload?: Loader
  /** Its place in "一键上传": the choice, the turn in which it is sent, and its title there if not its name. */
  amongAll?: { value: number; turn: number; title?: string }
  /**
   * What the server calls fields that have another name here. Records are translated where they arrive and where they
   * leave, and everything between knows our name alone.
   */
  serverNames?: {
    both?: Names
    /** Names that come from the server, which takes the field under ours. */
    given?: Names
    /** Names under which some servers give a field. On others they mean something else, so these fields stay, too. */
    instead?: Names
    /** Names under which it takes fields, which come under ours. */
    taken?: Names
  }
}
