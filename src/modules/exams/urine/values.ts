/** The values of a urine test: eleven from the test strip, and three that the doctor types. */
import type { UrineReading } from '@/devices/types'

const STRIP_GRADES = '- ± + ++ +++'

interface UrineValueDefinition {
  key: string
  label: string
  /** Name of the value in the analyser's readings. */
  device?: string
  /** The values that a strip can show, separated by spaces. Each gets a button. */
  shows?: string
}

// biome-ignore format: one line per value is easier to read
export const urineValueDefinitions: readonly UrineValueDefinition[] = [
  { key: 'urnLeukocyte', label: '白细胞 LEU', device: 'LEU', shows: STRIP_GRADES },
  { key: 'urNtrit', label: '亚硝酸盐 NIT', device: 'NIT', shows: '- +' },
  { key: 'urobilngen', label: '尿胆原 UBG', device: 'UBG', shows: STRIP_GRADES },
  { key: 'urPrtn', label: '蛋白质 PRO', device: 'PRO', shows: STRIP_GRADES },
  { key: 'urPh', label: 'PH ph', device: 'PH', shows: '5.0 5.5 6.0 6.5 7.0 7.5 8.0 8.5' },
  { key: 'urOccBld', label: '潜血 BLD', device: 'BLD', shows: STRIP_GRADES },
  { key: 'urSpecGrv', label: '比重 SG', device: 'SG', shows: '1.000 1.005 1.010 1.015 1.020 1.025 1.030' },
  { key: 'urKtnBdy', label: '酮体 KET', device: 'KET', shows: STRIP_GRADES },
  { key: 'urBllrbn', label: '胆红素 BIL', device: 'BIL', shows: '- + ++ +++' },
  { key: 'urGls', label: '葡萄糖 GLU', device: 'GLU', shows: STRIP_GRADES },
  { key: 'vc', label: '维C VC', device: 'VC', shows: STRIP_GRADES },
  { key: 'rbc', label: '尿红细胞 RBC' },
  { key: 'microalbuminuria', label: '尿微量白蛋白' },
  { key: 'summary', label: '其他' },
]

/** Returns an empty text for each value that the new test strip lacks, to clear the value of the former strip. */
export const urineReadingToRecord = (reading: UrineReading): Record<string, string> =>
  Object.fromEntries(
    urineValueDefinitions.flatMap(({ key, device }) => (device ? [[key, reading[device] ?? '']] : [])),
  )
