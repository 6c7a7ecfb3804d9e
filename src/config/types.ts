/** What the configuration keys hold. Servers send more fields than are named here; those are kept as they came. */
import type { SettingValues } from './settings'

interface FromServer {
  [field: string]: unknown
}

export interface DictionaryItem extends FromServer {
  dictKey: string
  dictValue: string
  value: string
  text: string
  remark?: string
  children?: DictionaryItem[]
}

export interface Dictionary extends FromServer {
  code: string
  children: DictionaryItem[]
}

export interface Drug extends FromServer {
  drugName?: string
  useage?: string
  dosage?: string
  unit?: string
  time?: string
  medicTimeUnit?: string
}

export interface Doctor extends FromServer {
  doctorNo: string
  name: string
}

export interface Village extends FromServer {
  villageCode: string
  villageName: string
}

export interface DoctorTeam extends FromServer {
  teamNo: string
  teamName: string
  mobile?: string
  phone?: string
  hds?: { doctorCode?: string; doctorName?: string; doctorNo?: string }[]
}

export interface ServiceItem {
  serNo: string
  servItemName: string
}

export interface ServicePackages extends FromServer {
  popClass: string
  popClassName: string
  hdoctorSerItemList?: ServiceItem[]
}

interface ServiceData extends FromServer {
  doctorTeamList?: DoctorTeam[]
  ccspList?: ServicePackages[]
}

/** The hospital's stamp on contracts. */
export interface SignBookData {
  stampImgUrl?: string
  hospital?: string
  hosNameCode?: string
}

/** Whose password it is and its MD5 digest, which the servers ask for; never the password itself. */
export interface LoginInfo {
  account?: string
  passwordMd5?: string
}

/** One thing that an account may or may not do: a menu, a page or a button. */
export interface PermissionItem extends FromServer {
  id?: string | number
  /** The id of the item above, or its code. */
  parentId?: string | number
  code?: string
  path?: string
  name?: string
  /** 2 is a button. */
  category?: string | number
  isOpen?: string | number
  status?: string | number
  sort?: number
}

export interface UserInfo extends FromServer {
  account?: string
  doctorInfo?: FromServer & { doctorNo?: string; name?: string }
  menuList?: PermissionItem[]
}

/** The doctor's settings, and rule sets that only the server sends. */
export interface SetOptions extends SettingValues {
  /** As the server sent it: `optionEntries` reads it. */
  appOptionConfig?: unknown
}

export interface ConfigRecords {
  dictionaryMap: Dictionary[]
  drugLibrary: Drug[]
  doctorList: Doctor[]
  serviceData: ServiceData
  townsVillagesList: Village[]
  profileList: FromServer[]
  setOptions: SetOptions
  signBookData: SignBookData
  loginInfo: LoginInfo
  userInfo: UserInfo
  sysWebUrl: string
  pcWebUrl: string
}
