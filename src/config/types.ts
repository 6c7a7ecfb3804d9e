/** Types of the stored configuration. Servers send more fields than are named here, and all of them are stored. */
import type { SettingValues } from './settings'

interface ServerFields {
  [field: string]: unknown
}

export interface DictionaryItem extends ServerFields {
  dictKey: string
  dictValue: string
  value: string
  text: string
  remark?: string
  children?: DictionaryItem[]
}

export interface Dictionary extends ServerFields {
  code: string
  children: DictionaryItem[]
}

export interface Drug extends ServerFields {
  drugName?: string
  useage?: string
  dosage?: string
  unit?: string
  time?: string
  medicTimeUnit?: string
}

export interface Doctor extends ServerFields {
  doctorNo: string
  name: string
}

export interface Village extends ServerFields {
  villageCode: string
  villageName: string
}

export interface DoctorTeam extends ServerFields {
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

export interface ServicePackage extends ServerFields {
  popClass: string
  popClassName: string
  hdoctorSerItemList?: ServiceItem[]
}

interface ContractServiceOptions extends ServerFields {
  doctorTeamList?: DoctorTeam[]
  ccspList?: ServicePackage[]
}

/** The hospital's stamp for contracts. */
export interface ContractStamp {
  stampImgUrl?: string
  hospital?: string
  hosNameCode?: string
}

/** Contains only the MD5 digest of the password, because servers ask for it. The password itself is never stored. */
export interface LoginInfo {
  account?: string
  passwordMd5?: string
}

/** A menu, page or button that the server allows or forbids. */
export interface PermissionItem extends ServerFields {
  id?: string | number
  /** The `id` or the `code` of the parent item. */
  parentId?: string | number
  code?: string
  path?: string
  name?: string
  /** 2 means a button. */
  category?: string | number
  isOpen?: string | number
  status?: string | number
  sort?: number
}

export interface UserInfo extends ServerFields {
  account?: string | number
  doctorInfo?: ServerFields & { doctorNo?: string; name?: string }
  menuList?: PermissionItem[]
}

/** All settings, whether they come from the doctor or the server. */
export interface SetOptions extends SettingValues {
  /** As received from the server. Read it with `parseOptionConfig`. */
  appOptionConfig?: unknown
}

export interface ConfigRecords {
  dictionaryMap: Dictionary[]
  drugLibrary: Drug[]
  doctorList: Doctor[]
  serviceData: ContractServiceOptions
  townsVillagesList: Village[]
  profileList: ServerFields[]
  setOptions: SetOptions
  signBookData: ContractStamp
  loginInfo: LoginInfo
  userInfo: UserInfo
  sysWebUrl: string
  pcWebUrl: string
}
