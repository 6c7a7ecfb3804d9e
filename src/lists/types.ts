/** What a list page is made of. Lists differ in these tables alone; `ListPage.vue` shows them all. */
import type { Component } from 'vue'
import type { TableName } from '@/database/schema'
import type { HandedOverRecord } from '@/navigation/shared-state'
import type { ChoiceStorageKey } from '@/store/choices'
import type { Inputter, UploadOutcome } from '@/upload/upload'
import type { Buttons } from './buttons/page-buttons'

/** Days are "YYYY-MM-DD"; a range is empty or holds its first and last day. */
export type DayRange = readonly string[]

export type FilterValue = string | number | boolean | DayRange | readonly string[]
/**
 * `searchText` and `divisionId`, the grid that all lists share, have their places at the top of the page. A list
 * without one of them doesn't offer it.
 */
export type Filters = Readonly<Record<string, FilterValue>>

type AtTheTop = 'searchText' | 'divisionId'

export interface FilterOption {
  value: string
  text: string
  /** What the filter is called while this is chosen, where the text alone says too little. */
  chosen?: string
}

/** The records that a filter counts for its choices. */
export interface CountedRecords {
  tableName: string
  /** Left out for a table that holds records of one kind only. */
  type?: number
}

/** Of records by day: those of their next visit, unless said otherwise. */
export interface CountedDays extends CountedRecords {
  dateField?: string
  popupTitle?: string
  triggerPlaceholder?: string
  /** Follows every count. */
  countUnit?: string
  quickRanges?: readonly ('week' | 'month' | 'nextMonth' | 'lastMonth' | 'currentYear')[]
}

/** How a filter is set; its fields are those of the list's filters. */
export type FilterControl<Field extends string = string> =
  /** The first option stands for all records and names the filter. */
  | { control: 'choice'; field: Field; options: readonly FilterOption[] }
  /** Several at once. Nothing chosen stands for all records. */
  | { control: 'choices'; field: Field; label: string; options: readonly FilterOption[] }
  | { control: 'switch'; field: Field; label: string }
  /** A quarter or month of this year, in `…Range`, `…Title`, `…Quarter` and `…Month`. */
  | { control: 'quarter'; field: string; label: string; counted: CountedRecords }
  | { control: 'calendar'; field: Field; counted: CountedDays }
  /** In the popup for what is seldom asked. */
  | { control: 'days'; field: Field; label: string }

export interface Pagination {
  /** Counts from 1. */
  number: number
  size: number
}

export interface PagedRows<Row> {
  rows: readonly Row[]
  /** What the filters find: residents with a record that meets them, be it the latest one or not. */
  total: number
  /** How many rows there are on all pages together. */
  listed: number
}

export interface ListRow {
  /** Tells the rows of a list apart. */
  id: number | string
  /** Whom it is about: a resident, or the head of a household. */
  residentName: string | null
  certNumId: string | null
}

export interface Column {
  title: string
  /** Gets the row as `row`. */
  cell: Component
  /** Where it stands on a phone, where a row is a card: left and right share a line. */
  card?: 'left' | 'right'
  /** Hidden until its arrow is tapped, which a phone doesn't have. */
  onDemand?: boolean
}

/** An upload besides the usual one, with a button of its own in the tool bar. */
export interface FurtherUpload<Row> {
  label: string
  /** What the doctor reads while nothing is ticked. */
  hint: string
  /** Why nothing of the ticked rows can be sent. Asked before the doctor has to say who enters the records. */
  refusal: (ticked: readonly Row[]) => Promise<string | undefined>
  /** The server doesn't want to know who enters these records. */
  asksInputter?: false
  /** An empty message says nothing. */
  send: (ticked: readonly Row[], inputter?: Inputter) => Promise<{ message: string }>
}

/** Where the row stands with which a new check-up begins, and what it is. */
export interface CheckupSource {
  table: TableName
  type: HandedOverRecord['type']
}

export interface ListConfig<Row extends ListRow, Chosen extends Filters> {
  /** Under which the server grants buttons. */
  pageCode?: string
  /** Above the list, leading to its neighbours. */
  tabs?: Component
  /** With nothing chosen. */
  filters: Chosen
  /** Where they are kept for the next time. */
  filterStorageKey?: ChoiceStorageKey
  controls: readonly FilterControl<Exclude<keyof Chosen & string, AtTheTop>>[]
  /** The button that takes the filters away doesn't say how many there are. */
  plainReset?: true
  load: (filters: Chosen, page: Pagination) => Promise<PagedRows<Row>>
  /** 20 when left out. */
  pageSize?: number
  /** Rows that may no longer be right don't stay when they can't be read anew. */
  emptiesOnFailure?: boolean
  /** What the list holds, counted: "总人数：12 人" unless it says otherwise. */
  countText?: (total: number) => string
  columns: readonly Column[]
  /** The buttons of the tool bar, besides the uploads. They get the ticked rows and what stands in the search box. */
  toolbar: Buttons<(ticked: readonly Row[], searchText: string) => unknown>
  /** The buttons of each row. */
  actions: Buttons<(row: Row) => unknown>
  /** Rows that don't offer one of these buttons, by its key. */
  withholds?: Readonly<Record<string, (row: Row) => boolean>>
  /** Offers a glance at the resident's last check-up and constitution record. */
  checkups?: CheckupSource
  /** Rows can be ticked, for the buttons of the tool bar. */
  ticks?: {
    accepts?: (row: Row) => boolean
    /** Why rows can't be ticked. */
    refusal?: (count: number) => string
  }
  /** What "批量上传" does with the ticked rows. */
  upload?: (ticked: readonly Row[], inputter?: Inputter) => Promise<UploadOutcome>
  /** What that button is called here. */
  uploadLabel?: string
  /** As for a further upload. */
  asksInputter?: false
  /** Whether nothing can be sent while the system has no address: usually so, but some records go elsewhere. */
  asksAddress?: boolean
  /** By the key of the button. The rows stay ticked. */
  furtherUploads?: Readonly<Record<string, FurtherUpload<Row>>>
  /** What to do when there are no records at all. */
  emptyHint: string
}
