import { type FunctionalComponent, h } from 'vue'
import ListPage from './ListPage.vue'
import type { Filters, ListConfig, ListRow } from './types'

/** Creates the page of a list that needs nothing but its configuration. */
export const createListPage =
  <Row extends ListRow, PageFilters extends Filters>(
    config: ListConfig<Row, PageFilters>,
  ): FunctionalComponent =>
  () =>
    h(ListPage<Row, PageFilters>, { config })
