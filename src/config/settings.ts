/**
 * The settings, one line each. The type of the settings record, the names that forms may ask for and what the server
 * may impose follow from this table.
 */

interface Setting {
  /** What it is without an answer; it also says what kind of value it has. */
  default: boolean | string | number | object
  /** How the settings page calls it. Settings without one come from the server alone. */
  label?: string
  /** The server's option configuration can impose it. */
  imposed?: true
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
  houseNumCheck: { default: true, label: '家庭档案校验' },
  personSignSelfServicePackage: { default: false, label: '个人签约自选服务包' },
  followPhoto: { default: false, label: '随访拍照', imposed: true },
  followPhotoAutoSaveLocal: { default: false, label: '拍照自动保存到本地' },
  followResidentSignaImg: { default: false, label: '随访手签', imposed: true },
  velmoraFollowup: { default: false, label: 'Velmora随访', imposed: true },
  usePlatformRegion: { default: false, label: '使用Velmora省平台区划', imposed: true },
  medicatedDietHealth: { default: true, label: '药食同源', imposed: true },
  copdProfileVersion: { default: 'pelloch', imposed: true },
  followUpNextDateInterval: { default: '' as number | string, label: '追加随访天数', imposed: true },
  uploadDrugCategory: { default: false, label: '上传药物种类', imposed: true },
  kvoBaseUrl: { default: '', imposed: true },
  korvelSystemConfig: { default: {} as string | object, label: '药食同源/Korvel配置', imposed: true },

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
  /** From which age on people are asked how they manage alone. */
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

/** A setting, or what the server's option configuration says of something. */
export type SettingPath = SettingName | `appOptionConfig.${string}.value`

export const APP_OPTION_CONFIG_SYNC_KEYS: readonly SettingName[] = (
  Object.keys(SETTINGS) as SettingName[]
).filter((name) => 'imposed' in SETTINGS[name])
