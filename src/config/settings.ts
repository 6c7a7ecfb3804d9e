/**
 * All settings, one per line. The types of their values and names, and the list of those that the server can impose, are
 * derived from this table.
 */
import { isRecord, toRecords } from '@/common/values'

/** Servers send a switch as true, 1, "1" or "true". Everything else means off. */
export const isSettingOn = (value: unknown): boolean => [true, 1, '1', 'true'].includes(value as boolean)

interface SettingDefinition {
  /** The value until the doctor or the server sets one. Also determines the type. */
  default: boolean | string | number | object
  /** The server's option configuration can set the value and hide the setting from the doctor. */
  imposed?: true
  /** Section and texts on the settings page. Settings without them come only from the server. */
  group?: '签约与校验' | '随访功能'
  label?: string
  note?: string
  placeholder?: string
  /** Shown on the settings page only if the server's option configuration asks for it. */
  hidden?: true
  /** Shown only while this other setting is on. */
  with?: string
  /** Possible values, each with the text that the settings page shows. */
  choices?: Readonly<Record<string, string>>
}

/** In mmHg and mmol/l. `systolicPress1` and `diastolicPress1` apply to elderly residents. */
interface FollowupClassLimits {
  value?: unknown
  systolicPress?: unknown
  diastolicPress?: unknown
  systolicPress1?: unknown
  diastolicPress1?: unknown
  fasBdGluMg?: unknown
}

// biome-ignore format: a table reads best with a line for each setting
export const SETTING_DEFINITIONS = {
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

  /** Plans the next visit within days instead of months if a resident's values are too high. */
  isAutoAddVisit: { default: false },
  /** Doctors can't choose the class of a visit and the date of the next one: both are derived from the values. */
  banFollowupClassAndNextFlupDate: { default: false },
  /** Also copies the drugs when a visit is converted into another kind. */
  syncDrugstat: { default: false },
  /** Asks for the inputter before an upload. */
  openInputterPopup: { default: false },
  /** Adds check-ups to the follow-up menu. */
  followupNavPhysical: { default: false },
  /** 0 switches off the validation of check-ups. */
  tjCheckForm: { default: 1 as number },
  /**
   * For check-ups: the arm that the monitor measures (1 left, 2 right), and the usual difference between the arms in
   * mmHg.
   */
  bloodPressureSyncSet: { default: '' as number | string },
  bloodPressureSyncValue: { default: 5 as number | string },
  /** 1 cuts off the decimals of height and weight from the scale. */
  shToInt: { default: 0 as number },
  /** Age from which residents count as elderly. */
  oldMenTcm: { default: {} as { oldMenAge?: number } },
  /** Fields that visit forms hide: for hypertension, diabetes, COPD and all other residents. */
  heightVisit: { default: {} as Record<string, unknown> },
  diabetesVisit: { default: {} as Record<string, unknown> },
  copdVisit: { default: {} as Record<string, unknown> },
  commonVisit: { default: {} as Record<string, unknown> },
  /** Additional validation rules for visits, each with its switch and limits. */
  heightVisitRules: { default: {} as Record<string, unknown> },
  diabetesVisitRules: { default: {} as Record<string, unknown> },
  copdVisitRules: { default: {} as Record<string, unknown> },
  /** Limits from which a visit counts as unsatisfactory. */
  followupClass: { default: {} as FollowupClassLimits },
  /**
   * The region of the delivery address in dietary orders. The dietary platform requires it beside the resident's own
   * address.
   */
  dietaryOrderAddress: { default: {} as { province?: string; city?: string; district?: string; street?: string } },
  /** The server's own versions of these questionnaires. */
  copdScreeningQuestionnaire: { default: {} as object },
  catAssessmentQuestionnaire: { default: {} as object },
  mMRCDyspneaScale: { default: {} as object },
} as const satisfies Record<string, SettingDefinition>

export type SettingName = keyof typeof SETTING_DEFINITIONS

type WidenLiteral<Value> = Value extends boolean ? boolean : Value extends string ? string : Value

export type SettingValues = {
  [Name in SettingName]?: WidenLiteral<(typeof SETTING_DEFINITIONS)[Name]['default']>
}

/**
 * Returns the age from which residents count as elderly. Only they have constitution records and certain check-up
 * questions.
 */
export const getElderlyAge = ({ oldMenTcm }: SettingValues): number => Number(oldMenTcm?.oldMenAge) || 65

/**
 * A setting, or its `value` if it also has limits. Entries of the server's option configuration begin with
 * `appOptionConfig`.
 */
export type SettingPath = SettingName | `${SettingName | `appOptionConfig.${string}`}.value`

export const APP_OPTION_CONFIG_SYNC_KEYS: readonly SettingName[] = (
  Object.keys(SETTING_DEFINITIONS) as SettingName[]
).filter((name) => 'imposed' in SETTING_DEFINITIONS[name])

interface ServerOption {
  /** The value that the server imposes. */
  value?: unknown
  /** False hides the setting on the settings page. */
  show?: boolean | string
  [field: string]: unknown
}

const isServerOption = (value: unknown): value is ServerOption =>
  isRecord(value) && ('value' in value || 'show' in value)

/**
 * Returns the server's option configuration by setting name. Some servers send a list instead. Its entries have the name
 * in `key`, and the content beside it or in `value`.
 */
export function parseOptionConfig(config: unknown): Readonly<Record<string, ServerOption | undefined>> {
  if (!Array.isArray(config)) return isRecord(config) ? (config as Record<string, ServerOption>) : {}
  return Object.fromEntries(
    toRecords<ServerOption>(config).map((entry) => [
      entry.key,
      isServerOption(entry.value) ? entry.value : entry,
    ]),
  )
}

export const getSettingDefinition = (name: SettingName): SettingDefinition => SETTING_DEFINITIONS[name]

const defaultSettingValues = Object.fromEntries(
  Object.entries<SettingDefinition>(SETTING_DEFINITIONS).flatMap(([name, { default: value }]) =>
    typeof value === 'object' ? [] : [[name, value]],
  ),
) as SettingValues

/** Returns undefined for settings whose values are objects. */
export const getDefaultSettingValue = (name: string): unknown =>
  (defaultSettingValues as Record<string, unknown>)[name]

/** Fills in defaults for missing values. Turns settings that only the doctor can change into true or false. */
export function completeSettings<Options extends SettingValues>(options: Options): Options {
  const definedEntries = Object.entries(options).filter(([, value]) => value !== undefined && value !== null)
  const completedSettings: Record<string, unknown> = {
    ...options,
    ...defaultSettingValues,
    ...Object.fromEntries(definedEntries),
  }
  for (const [name, { default: value, group, imposed }] of Object.entries<SettingDefinition>(
    SETTING_DEFINITIONS,
  )) {
    if (group && !imposed)
      completedSettings[name] =
        value === true ? completedSettings[name] !== false : completedSettings[name] === true
  }
  return completedSettings as Options
}
