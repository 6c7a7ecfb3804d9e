/** The configuration of a list, from which `ListPage.vue` creates the page. */
import type { Component } from 'vue'
import type { TableName } from '@/database/schema'
import type { RecordForNewCheckup } from '@/navigation/shared-state'
import type { ChoiceStorageKey } from '@/store/remembered-choices'
import type { Inputter, UploadOutcome } from '@/upload/upload'
import type { ButtonDefinitions } from './buttons/page-buttons'

/** The first and last day, such as "2026-12-31", or an empty list. */
export type DayRange = readonly string[]

export type FilterValue = string | number | boolean | DayRange | readonly string[]
/** Filter values by field. */
export type Filters = Readonly<Record<string, FilterValue>>

/**
 * The search text, and the grid that all lists share. Their inputs are at the top of the page, not among the `controls`. A
 * list without `divisionId` has no input for the grid.
 */
type TopFilterField = 'searchText' | 'divisionId'

export interface FilterOption {
  value: string
  text: string
  /** Text on the filter while the option is selected, if `text` alone isn't clear enough. */
  chosen?: string
}

/** The records to count for the options of a filter. */
export interface CountedRecords {
  tableName: string
  /** Left out if the table has only one type of record. */
  type?: number
}

/** Options of the calendar filter. By default it filters by the day of the next visit. */
export interface CalendarFilterOptions extends CountedRecords {
  dateField?: string
  popupTitle?: string
  triggerPlaceholder?: string
  /** Unit after each count, such as "人". */
  countUnit?: string
  quickRanges?: readonly ('week' | 'month' | 'nextMonth' | 'lastMonth' | 'currentYear')[]
}

/** The input of a filter. `field` is its key in the list's filters. */
export type FilterControl<Field extends string = string> =
  /** The first option stands for all records, and its text names the filter. */
  | { control: 'choice'; field: Field; options: readonly FilterOption[] }
  /** Several options at once. An empty selection stands for all records. */
  | { control: 'choices'; field: Field; label: string; options: readonly FilterOption[] }
  | { control: 'switch'; field: Field; label: string }
  /** A quarter or month of this year. Its values are in the fields `…Range`, `…Title`, `…Quarter` and `…Month`. */
  | { control: 'quarter'; field: string; label: string; counted: CountedRecords }
  | { control: 'calendar'; field: Field; counted: CalendarFilterOptions }
  /**
   * A range of days, in the popup for less used filters. If the popup has no other filter, the button that opens it has
   * the same label, unless `namesButton` is false.
   */
  | { control: 'days'; field: Field; label: string; namesButton?: false }

export interface Pagination {
  /** Page number, starting at 1. */
  number: number
  size: number
}

export interface PagedRows<Row> {
  rows: readonly Row[]
  /**
   * Number of records that meet the filters. If a list shows only each resident's latest record, the number of residents
   * with any such record.
   */
  total: number
  /** Number of rows on all pages. */
  listed: number
}

export interface ListRow {
  /** Unique within the list. */
  id: number | string
  /** Name of the resident or of the household's head. */
  residentName: string | null
  certNumId: string | null
}

export interface ListColumn {
  title: string
  /** Component that receives the row as its `row` prop. */
  cell: Component
  /** Position on a phone, where each row is a card. Left and right share a line. */
  card?: 'left' | 'right'
  /** Hidden until the doctor taps the arrow in the previous column's header. */
  onDemand?: boolean
}

/** An additional upload with its own button in the toolbar. */
export interface FurtherUpload<Row> {
  label: string
  /** Message if the doctor has selected no row. */
  hint: string
  /** Returns why the selected rows can't be uploaded. Runs before the doctor is asked for the inputter. */
  refusal: (rows: readonly Row[]) => Promise<string | undefined>
  /** Set if the upload needs no inputter. */
  asksInputter?: false
  /** Uploads the rows and returns the result to show. An empty message shows nothing. */
  send: (rows: readonly Row[], inputter?: Inputter) => Promise<{ message: string }>
}

/** The table and type of the row from which a new check-up takes its first values. */
export interface CheckupSource {
  table: TableName
  type: RecordForNewCheckup['type']
}

export interface ListConfig<Row extends ListRow, PageFilters extends Filters> {
  /** Code under which the server grants the page's buttons. */
  pageCode?: string
  /** Tabs to related lists, above this one. */
  tabs?: Component
  /** The filters' default values. */
  filters: PageFilters
  /** Storage key for the filters, to restore them next time. */
  filterStorageKey?: ChoiceStorageKey
  controls: readonly FilterControl<Exclude<keyof PageFilters & string, TopFilterField>>[]
  /** Hides the number of active filters on the reset button. */
  plainReset?: true
  load: (filters: PageFilters, page: Pagination) => Promise<PagedRows<Row>>
  /** Number of rows on a page, 20 by default. */
  pageSize?: number
  /** Removes the old rows if loading fails, because they may be outdated. */
  emptiesOnFailure?: boolean
  /** Returns the text for the number of records, by default "总人数：12 人". */
  countText?: (total: number) => string
  columns: readonly ListColumn[]
  /** Toolbar buttons besides the uploads. Their functions receive the selected rows and the text in the search input. */
  toolbar: ButtonDefinitions<(rows: readonly Row[], searchText: string) => unknown>
  /** Buttons of each row. */
  actions: ButtonDefinitions<(row: Row) => unknown>
  /** Functions by button key. A button is hidden in rows for which its function returns true. */
  withholds?: Readonly<Record<string, (row: Row) => boolean>>
  /** Adds a popup with the resident's latest check-up and constitution record. */
  checkups?: CheckupSource
  /** Makes rows selectable for the toolbar's actions. */
  ticks?: {
    accepts?: (row: Row) => boolean
    /** Returns the message for rows that can't be selected. */
    refusal?: (count: number) => string
  }
  /** Uploads the selected rows when the doctor taps "批量上传". */
  upload?: (rows: readonly Row[], inputter?: Inputter) => Promise<UploadOutcome>
  /** Replaces the label "批量上传". */
  uploadLabel?: string
  /** Set if the upload needs no inputter. */
  asksInputter?: false
  /**
   * Set to false if the upload doesn't need the address of the health system's server, because the records go to another
   * one.
   */
  asksAddress?: boolean
  /** Additional uploads by button key. The rows stay selected afterwards. */
  furtherUploads?: Readonly<Record<string, FurtherUpload<Row>>>
  /** Shown while the list has no records. */
  emptyHint: string
}
