/**
 * The settings, one line each. The type of the settings record, the names that forms may ask for and what the server
 * may impose follow from this table.
 */
import { isRecord, toRecords } from '@/common/values'

/** Servers write a switch as true, 1, "1" or "true"; anything else is off. The doctor's own are true or false. */
export const isSettingOn = (value: unknown): boolean => [true, 1, '1', 'true'].includes(value as boolean)

interface Setting {
  /** What it is without an answer; it also says what kind of value it has. */
  default: boolean | string | number | object
  /** The server's option configuration can impose it, and say whether the settings page offers it. */
  imposed?: true
  /** Where the settings page has it, and how it calls it. Settings without these come from the server alone. */
  group?: '签约与校验' | '随访功能'
  label?: string
  note?: string
  placeholder?: string
  /** Offered only once the server says so. */
  hidden?: true
  /** Offered only while this one is on. */
  with?: string
  /** What a text can be, and how the page calls it. */
  choices?: Readonly<Record<string, string>>
}

/** The second pair of pressures holds for the elderly. */
interface SatisfactoryLimits {
  value?: unknown
  systolicPress?: unknown
  diastolicPress?: unknown
  systolicPress1?: unknown
  diastolicPress1?: unknown
  fasBdGluMg?: unknown
}

// biome-ignore format: a table reads best with a line for each setting
export const SETTINGS = {
  houseNumCheck: { default: true, group: '签约与校验', label: '家庭档案校验', note: '开启时禁止临时档案上传，执行家庭编号(houseNum)校验' },
  personSignSelfServicePackage: { default: false, group: '签约与校验', label: '个人签约自选服务包', note: '开启后个人签约页服务包右侧出现"重新自选"按钮' },

  followPhoto: { default: false, imposed: true, group: '随访功能', label: '随访拍照' },
  followPhotoAutoSaveLocal: { default: false, group: '随访功能', label: '拍照自动保存到本地', note: '开启后照片自动保存到本地', with: 'followPhoto' },
  followResidentSignaImg: { default: false, imposed: true, group: '随访功能', label: '随访手签', note: '一般人群随访的签名还需后台配置专用开关后才显示' },
  velmoraFollowup: { default: false, imposed: true, group: '随访功能', label: 'Velmora随访', note: '血糖校验二选一' },
  usePlatformRegion: { default: false, imposed: true, group: '随访功能', label: '使用Velmora省平台区划' },
  medicatedDietHealth: { default: true, imposed: true, group: '随访功能', label: '药食同源', hidden: true },
  copdProfileVersion: { default: 'pelloch', imposed: true, group: '随访功能', label: '慢阻肺专档版本', hidden: true, choices: { pelloch: 'Pelloch版本', dunaris: 'Dunaris版本' } },
  followUpNextDateInterval: { default: 13 as number | string, imposed: true, group: '随访功能', label: '追加随访天数', note: '下次随访日期 = 本次随访日期 + 追加随访天数', hidden: true, placeholder: '默认13天' },
  uploadDrugCategory: { default: false, imposed: true, group: '随访功能', label: '上传药物种类', hidden: true },
  kvoBaseUrl: { default: '', imposed: true },
  korvelSystemConfig: { default: {} as string | object, imposed: true, group: '随访功能', label: '药食同源/Korvel配置', hidden: true },

  /** The next visit of a resident whose values are too high comes after days, not months. */
  isAutoAddVisit: { default: false },
  /** The class of a visit and its next date follow from the values alone. */
  banFollowupClassAndNextFlupDate: { default: false },
  /** Drugs go along when a visit is turned into one of another kind. */
  syncDrugstat: { default: false },
  /** Who enters the records on the server is asked before an upload. */
  openInputterPopup: { default: false },
  /** The follow-up menu offers check-ups. */
  followupNavPhysical: { default: false },
  /** Check-ups: 0 saves them whatever was measured. */
  tjCheckForm: { default: 1 as number },
  /** Which arm a monitor measures at a check-up, 1 for the left and 2 for the right; by how much the arms differ. */
  bloodPressureSyncSet: { default: '' as number | string },
  bloodPressureSyncValue: { default: 5 as number | string },
  /** 1 takes height and weight from the scale without their decimals. */
  shToInt: { default: 0 as number },
  /** From which age on people count as old. */
  oldMenTcm: { default: {} as { oldMenAge?: number } },
  /** Fields that the forms of visits hide: those of hypertension, of diabetes, of COPD, of everybody else. */
  heightVisit: { default: {} as Record<string, unknown> },
  diabetesVisit: { default: {} as Record<string, unknown> },
  copdVisit: { default: {} as Record<string, unknown> },
  commonVisit: { default: {} as Record<string, unknown> },
  /** Further rules for the visits of a disease, each with its switch and its limits. */
  heightVisitRules: { default: {} as Record<string, unknown> },
  diabetesVisitRules: { default: {} as Record<string, unknown> },
  copdVisitRules: { default: {} as Record<string, unknown> },
  /** From which values on a visit counts as unsatisfactory. */
  followupClass: { default: {} as SatisfactoryLimits },
  /** Where what villagers order is sent, as far as the platform wants it beside their own address. */
  dietaryOrderAddress: { default: {} as { province?: string; city?: string; district?: string; street?: string } },
  /** Questionnaires in the server's own wording. */
  copdScreeningQuestionnaire: { default: {} as object },
  catAssessmentQuestionnaire: { default: {} as object },
  mMRCDyspneaScale: { default: {} as object },
} as const satisfies Record<string, Setting>

export type SettingName = keyof typeof SETTINGS

type Widened<Value> = Value extends boolean ? boolean : Value extends string ? string : Value

export type SettingValues = { [Name in SettingName]?: Widened<(typeof SETTINGS)[Name]['default']> }

/** Whoever is of this age is asked how they manage alone, and what their constitution is. */
export const getElderlyAge = ({ oldMenTcm }: SettingValues): number => Number(oldMenTcm?.oldMenAge) || 65

/** A setting, the switch of one with limits, or what the server's option configuration says of something. */
export type SettingPath = SettingName | `${SettingName | `appOptionConfig.${string}`}.value`

export const APP_OPTION_CONFIG_SYNC_KEYS: readonly SettingName[] = (
  Object.keys(SETTINGS) as SettingName[]
).filter((name) => 'imposed' in SETTINGS[name])

interface OptionEntry {
  /** What the server imposes. */
  value?: unknown
  /** Whether the settings page offers the setting. */
  show?: boolean | string
  [field: string]: unknown
}

const isEntry = (value: unknown): value is OptionEntry =>
  isRecord(value) && ('value' in value || 'show' in value)

/**
 * The server's option configuration by the names of the settings. Some servers send a list instead, in which each entry
 * has its name as `key`, or names and entries as `key` and `value`.
 */
export function parseOptionConfig(config: unknown): Readonly<Record<string, OptionEntry | undefined>> {
  if (!Array.isArray(config)) return isRecord(config) ? (config as Record<string, OptionEntry>) : {}
  return Object.fromEntries(
    toRecords<OptionEntry>(config).map((entry) => [entry.key, isEntry(entry.value) ? entry.value : entry]),
  )
}

export const getSettingDefinition = (name: SettingName): Setting => SETTINGS[name]

const usual = Object.fromEntries(
  Object.entries<Setting>(SETTINGS).flatMap(([name, { default: value }]) =>
    typeof value === 'object' ? [] : [[name, value]],
  ),
) as SettingValues

/** What a setting is that nobody has answered. */
export const getDefaultValue = (name: string): unknown => (usual as Record<string, unknown>)[name]

/** What nobody has answered is as usual. A doctor's own switches are on or off, and nothing between. */
export function completeSettings<Options extends SettingValues>(options: Options): Options {
  const given = Object.entries(options).filter(([, value]) => value !== undefined && value !== null)
  const complete: Record<string, unknown> = { ...options, ...usual, ...Object.fromEntries(given) }
  for (const [name, { default: value, group, imposed }] of Object.entries<Setting>(SETTINGS)) {
    if (group && !imposed)
      complete[name] = value === true ? complete[name] !== false : complete[name] === true
  }
  return complete as Options
}
