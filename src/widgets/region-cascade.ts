/** Selects a region level by level, from the province down. Each selection loads the regions below it. */
import { computed, ref, shallowRef } from 'vue'
import { $toast } from '@/common/toast'
import { queryRegionData } from '@/dictionary/regions'

const LEVEL_COUNT = 6
/** Selected automatically if the province level is hidden. */
const DEFAULT_PROVINCE_NAME = 'Velmora'

export interface RegionOption {
  code: string
  name: string
}

export interface SelectedRegion {
  /** One code for each level, empty where nothing is selected. */
  codes: string[]
  names: string[]
  fullAddress: string
  items: (RegionOption | undefined)[]
}

export function useRegionCascade(hideLevels: () => number) {
  const selectedItems = ref<(RegionOption | undefined)[]>([])
  /** The regions to select from, one list for each level. */
  const cascaderColumns = shallowRef<readonly (readonly RegionOption[])[]>([])
  const loading = ref(false)
  /** Incremented with each selection, so that results for an earlier one are ignored. */
  let requestCount = 0

  /**
   * Loads the regions of a level. Then selects one if the level is hidden, or if there is only one and
   * `selectsSingleRegion` is set.
   */
  async function loadRegionsOfLevel(
    level: number,
    parentRegion: RegionOption | undefined,
    selectsSingleRegion: boolean,
  ): Promise<void> {
    const requestNumber = requestCount
    loading.value = true
    try {
      const regions = await queryRegionData(level, parentRegion?.code)
      if (requestNumber !== requestCount) return
      if (!regions.length) return
      cascaderColumns.value = [...cascaderColumns.value.slice(0, level), regions]
      const isHidden = level < hideLevels()
      if (!(isHidden || (selectsSingleRegion && regions.length === 1)) || selectedItems.value[level]) return
      const defaultRegion =
        level === 0 && isHidden && regions.find(({ name }) => name.includes(DEFAULT_PROVINCE_NAME))
      await selectRegion(level, defaultRegion || regions[0]!)
    } catch (error) {
      console.error('区划读取失败', error)
      $toast('加载区划数据失败')
    } finally {
      if (requestNumber === requestCount) loading.value = false
    }
  }

  async function selectRegion(level: number, region: RegionOption): Promise<void> {
    selectedItems.value = [...selectedItems.value.slice(0, level), region]
    cascaderColumns.value = cascaderColumns.value.slice(0, level + 1)
    if (level < LEVEL_COUNT - 1) await loadRegionsOfLevel(level + 1, region, true)
  }

  /** Selects the region that the doctor has tapped, and clears the levels below. */
  function selectTappedRegion(level: number, region: RegionOption): Promise<void> {
    requestCount++
    return selectRegion(level, region)
  }

  /** Loads the regions for a stored selection. Codes that no longer exist stay selected, without a name. */
  async function loadSelection(codes: readonly string[]): Promise<void> {
    const requestNumber = ++requestCount
    const firstEmptyLevel = codes.findIndex((code) => !code)
    const codesBeforeGap = (firstEmptyLevel < 0 ? codes : codes.slice(0, firstEmptyLevel)).slice(
      0,
      LEVEL_COUNT,
    )
    selectedItems.value = []
    cascaderColumns.value = []
    if (!codesBeforeGap.length) return loadRegionsOfLevel(0, undefined, true)
    loading.value = true
    const regionColumns: RegionOption[][] = []
    const storedRegions: RegionOption[] = []
    for (const [level, code] of codesBeforeGap.entries()) {
      const regions = await queryRegionData(level, codesBeforeGap[level - 1])
      if (regions.length) regionColumns[level] = regions
      storedRegions.push(regions.find((region) => region.code === code) ?? { code, name: '' })
    }
    if (requestNumber !== requestCount) return
    selectedItems.value = storedRegions
    cascaderColumns.value = Array.from(regionColumns, (column) => column ?? [])
    loading.value = false
    if (codesBeforeGap.length < LEVEL_COUNT)
      await loadRegionsOfLevel(codesBeforeGap.length, storedRegions.at(-1), false)
  }

  const selectedRegion = computed((): SelectedRegion => {
    const selectedRegions = Array.from({ length: LEVEL_COUNT }, (_, level) => selectedItems.value[level])
    const regionNames = selectedRegions.map((item) => item?.name ?? '')
    return {
      codes: selectedRegions.map((item) => item?.code ?? ''),
      names: regionNames,
      fullAddress: regionNames.join(''),
      items: selectedRegions,
    }
  })

  return { selectedItems, cascaderColumns, loading, selectedRegion, selectTappedRegion, loadSelection }
}
