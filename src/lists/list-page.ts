import { type FunctionalComponent, h } from 'vue'
import ListPage from './ListPage.vue'
import type { Filters, ListConfig, ListRow } from './types'

/** The page of a list that needs nothing beside its table. */
export const createListPage =
  <Row extends ListRow, Chosen extends Filters>(config: ListConfig<Row, Chosen>): FunctionalComponent =>
  () =>
    h(ListPage<Row, Chosen>, { config })
