/** Choosing a region from the province down: each choice brings the regions below it. */
import { computed, ref, shallowRef } from 'vue'
import { $toast } from '@/common/toast'
import { queryRegionData } from '@/dictionary/regions'

const LEVELS = 6
/** Chosen by itself where the topmost level is hidden. */
const OWN_PROVINCE = 'Velmora'

export interface RegionOption {
  code: string
  name: string
}

export interface ChosenRegion {
  /** One for each level; the empty text where none was chosen. */
  codes: string[]
  names: string[]
  fullAddress: string
  items: (RegionOption | undefined)[]
}

export function useRegionCascade(hideLevels: () => number) {
  const selectedItems = ref<(RegionOption | undefined)[]>([])
  /** The regions to choose from, one list a level. */
  const cascaderColumns = shallowRef<readonly (readonly RegionOption[])[]>([])
  const loading = ref(false)
  /** Counts the taps: what an earlier one still loads is dropped. */
  let latest = 0

  async function load(level: number, parent: RegionOption | undefined, choosesAlone: boolean): Promise<void> {
    const asked = latest
    loading.value = true
    try {
      const regions = await queryRegionData(level, parent?.code)
      if (asked !== latest) return
      if (!regions.length) return
      cascaderColumns.value = [...cascaderColumns.value.slice(0, level), regions]
      const isHidden = level < hideLevels()
      if (!(isHidden || (choosesAlone && regions.length === 1)) || selectedItems.value[level]) return
      const own = level === 0 && isHidden && regions.find(({ name }) => name.includes(OWN_PROVINCE))
      await fill(level, own || regions[0]!)
    } catch (error) {
      console.error('区划读取失败', error)
      $toast('加载区划数据失败')
    } finally {
      if (asked === latest) loading.value = false
    }
  }

  async function fill(level: number, region: RegionOption): Promise<void> {
    selectedItems.value = [...selectedItems.value.slice(0, level), region]
    cascaderColumns.value = cascaderColumns.value.slice(0, level + 1)
    if (level < LEVELS - 1) await load(level + 1, region, true)
  }

  /** A tap: what was chosen below the old region is gone. */
  function choose(level: number, region: RegionOption): Promise<void> {
    latest++
    return fill(level, region)
  }

  /** Shows the choice that these codes stand for. Codes that no region has any more stay, without a name. */
  async function show(codes: readonly string[]): Promise<void> {
    const asked = ++latest
    const known = codes.findIndex((code) => !code)
    const wanted = (known < 0 ? codes : codes.slice(0, known)).slice(0, LEVELS)
    selectedItems.value = []
    cascaderColumns.value = []
    if (!wanted.length) return load(0, undefined, true)
    loading.value = true
    const columns: RegionOption[][] = []
    const items: RegionOption[] = []
    for (const [level, code] of wanted.entries()) {
      const regions = await queryRegionData(level, wanted[level - 1])
      if (regions.length) columns[level] = regions
      items.push(regions.find((region) => region.code === code) ?? { code, name: '' })
    }
    if (asked !== latest) return
    selectedItems.value = items
    cascaderColumns.value = Array.from(columns, (column) => column ?? [])
    loading.value = false
    if (wanted.length < LEVELS) await load(wanted.length, items.at(-1), false)
  }

  const chosen = computed((): ChosenRegion => {
    const items = Array.from({ length: LEVELS }, (_, level) => selectedItems.value[level])
    const names = items.map((item) => item?.name ?? '')
    return { codes: items.map((item) => item?.code ?? ''), names, fullAddress: names.join(''), items }
  })

  return { selectedItems, cascaderColumns, loading, chosen, choose, show }
}
