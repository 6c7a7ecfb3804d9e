import { createServerId } from './random'

interface Place {
  code: string
  name: string
  below?: Place[]
}

const createVillages = (townCode: string, ...names: string[]): Place[] =>
  names.map((name, i) => {
    const villageCode = `${townCode}${201 + i}`
    const groups = ['一组', '二组', '三组', '四组']
    return {
      code: villageCode,
      name,
      below: groups.map((group, j) => ({ code: `${villageCode}0${j + 1}`, name: group })),
    }
  })

/** A made-up province with one county. No real county has its code. */
const PROVINCE: Place = {
  code: '43',
  name: '云岭省',
  below: [
    {
      code: '4399',
      name: '清河市',
      below: [
        {
          code: '439921',
          name: '青禾县',
          below: [
            {
              code: '439921101',
              name: '柳溪镇',
              below: createVillages(
                '439921101',
                '柳溪村',
                '石桥村',
                '东岭村',
                '西河村',
                '上坪村',
                '枫树村',
                '杨家湾村',
              ),
            },
            {
              code: '439921102',
              name: '双塘镇',
              below: createVillages('439921102', '双塘村', '荷花村', '梅林村'),
            },
          ],
        },
      ],
    },
  ],
}

const REGION_LEVELS = ['province', 'city', 'district', 'town', 'village'] as const
type LevelFields = Record<`${(typeof REGION_LEVELS)[number]}${'Code' | 'Name'}`, string>

export interface Region extends LevelFields {
  code: string
  name: string
  parentCode: string
  ancestors: string
  regionLevel: number
  sort: number
  remark: string
}

function* generateRegions(place: Place, ancestors: Place[] = [], sort = 1): Generator<Region> {
  const path = [...ancestors, place]
  yield {
    code: place.code,
    name: place.name,
    parentCode: ancestors.at(-1)?.code ?? '0',
    ancestors: ['0', ...ancestors.map(({ code }) => code)].join(','),
    regionLevel: path.length,
    sort,
    remark: '',
    ...(Object.fromEntries(
      REGION_LEVELS.flatMap((level, i) => [
        [`${level}Code`, path[i]?.code ?? ''],
        [`${level}Name`, path[i]?.name ?? ''],
      ]),
    ) as LevelFields),
  }
  for (const [i, child] of (place.below ?? []).entries()) yield* generateRegions(child, path, i + 1)
}

export const regionList: Region[] = [...generateRegions(PROVINCE)]

/** All villages, each with its server identifier. */
export const villages = regionList
  .filter(({ regionLevel }) => regionLevel === 5)
  .map((village) => ({ ...village, id: createServerId(`village ${village.code}`) }))

export type Village = (typeof villages)[number]

export interface Address {
  village: Village
  /** The names of the regions and the house number in one text. */
  text: string
  door: string
  regionCodes: string[]
  regionNames: string[]
}

export function createAddress(village: Village, groupIndex: number, door: string): Address {
  const groups = regionList.filter(({ parentCode }) => parentCode === village.code)
  const parentCodes = [
    village.provinceCode,
    village.cityCode,
    village.districtCode,
    village.townCode,
    village.code,
  ]
  const regionCodes = [...parentCodes, groups[groupIndex % groups.length]!.code]
  const regionNames = regionCodes.map((code) => regionList.find((region) => region.code === code)!.name)
  return { village, text: regionNames.join('') + door, door, regionCodes, regionNames }
}
