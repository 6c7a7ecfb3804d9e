/** An entry of a module's menu: a list page and the page that shows one resident's record of that kind. */
export interface MenuEntry {
  name: string
  /** What the entry is called while a resident's record is open. */
  name1?: string
  /** Tells the entries of one module apart. */
  type: string
  url: string
  url1?: string
  routeKey?: string
  isExternal?: boolean
  externalUrl?: string
  subOptions?: { name: string; url: string }[]
}

/** A card of the home page. */
export interface MenuModule {
  /** Begins with a slash. */
  id: string
  name: string
  /** The position of the entry that a tap on the card opens. */
  index: number
  img?: string
  pageList: MenuEntry[]
}
