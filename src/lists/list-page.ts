import { type FunctionalComponent, h } from 'vue'
import ListPage from './ListPage.vue'
import type { Filters, ListConfig, ListRow } from './types'

/** Creates the page component for a list that needs only a configuration. */
export const createListPage =
  <Row extends ListRow, PageFilters extends Filters>(
    config: ListConfig<Row, PageFilters>,
  ): FunctionalComponent =>
  () =>
    h(ListPage<Row, PageFilters>, { config })
