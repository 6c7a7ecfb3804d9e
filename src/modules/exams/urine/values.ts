/** What a urine test finds: the eleven values of the strip, and three that are written by hand. */
import type { UrineReading } from '@/devices/types'

const GRADES = '- ± + ++ +++'

interface UrineValue {
  key: string
  label: string
  /** As the analyser calls it. */
  device?: string
  /** What the server calls it beside our name. */
  server?: string
  /** What a strip can show, for a tap. */
  shows?: string
}

// biome-ignore format: a table reads best with a line for each value
export const urineValues: readonly UrineValue[] = [
  { key: 'urnLeukocyte', label: '白细胞 LEU', device: 'LEU', server: 'leu', shows: GRADES },
  { key: 'urNtrit', label: '硝酸盐 NIT', device: 'NIT', server: 'nit', shows: '- +' },
  { key: 'urobilngen', label: '尿胆原 UBG', device: 'UBG', server: 'ubg', shows: GRADES },
  { key: 'urPrtn', label: '蛋白质 PRO', device: 'PRO', server: 'urineRtProtein', shows: GRADES },
  { key: 'urPh', label: 'PH ph', device: 'PH', server: 'ph', shows: '5.0 5.5 6.0 6.5 7.0 7.5 8.0 8.5' },
  { key: 'urOccBld', label: '潜血 BLD', device: 'BLD', server: 'urinRtOccbd', shows: GRADES },
  { key: 'urSpecGrv', label: '比重 SG', device: 'SG', server: 'sg', shows: '1.000 1.005 1.010 1.015 1.020 1.025 1.030' },
  { key: 'urKtnBdy', label: '胴体 KET', device: 'KET', server: 'urinRtKetonbd', shows: GRADES },
  { key: 'urBllrbn', label: '胆红素 BIL', device: 'BIL', server: 'bil', shows: '- + ++ +++' },
  { key: 'urGls', label: '葡萄糖 GLU', device: 'GLU', server: 'urinRtSugar', shows: GRADES },
  { key: 'vc', label: '维C VC', device: 'VC', shows: GRADES },
  { key: 'rbc', label: '尿红细胞 RBC' },
  { key: 'microalbuminuria', label: '尿微量白蛋白' },
  { key: 'summary', label: '其他' },
]

/** Our name to the server's, under which it expects the value, too. */
export const SERVER_NAMES: Readonly<Record<string, string>> = Object.fromEntries(
  urineValues.flatMap(({ key, server }) => (server ? [[key, server]] : [])),
)

/** A new strip takes the place of the last one: what it doesn't show is empty. */
export const fromAnalyser = (reading: UrineReading): Record<string, string> =>
  Object.fromEntries(urineValues.flatMap(({ key, device }) => (device ? [[key, reading[device] ?? '']] : [])))
