/** State that all pages share: the open menu, the settings and the account's data. */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import {
  getDoctorList,
  getLoginInfo,
  getSetOptions,
  getSignBookData,
  getUserInfo,
  setCachedConfig,
} from '@/config/cache'
import type { Doctor, LoginInfo, PermissionItem, SetOptions } from '@/config/types'
import { platform, type SystemInfo } from '@/platform'
import type { MenuEntry } from './menu'
import {
  type ButtonConfig,
  getButtonConfig,
  groupButtonsByPage,
  type MenuPermission,
  type PageButtons,
  parseMenuPermissions,
} from './permissions'
import { createPersistentRecord } from './persistent-record'
import { mergeSetOptions } from './settings'

const MIN_TABLET_WIDTH = 600

const cloneAsJson = <T>(value: T): T => JSON.parse(JSON.stringify(value))

function useDeviceState() {
  const systemInfo = shallowRef<Partial<SystemInfo>>({})
  const statusBarHeight = ref(0)
  const windowWidth = computed(() => systemInfo.value.windowWidth ?? 0)
  return {
    systemInfo,
    statusBarHeight,
    windowWidth,
    windowHeight: computed(() => systemInfo.value.windowHeight ?? 0),
    isTablet: computed(() => windowWidth.value >= MIN_TABLET_WIDTH),
    setSystemInfo(info: SystemInfo) {
      systemInfo.value = info
    },
    setStatusBarHeight(height: number) {
      statusBarHeight.value = Number(height) || 0
    },
  }
}

function useMenuState() {
  /** The list pages of the module that the doctor has opened from the home page. */
  const moudleMenu = shallowRef<readonly MenuEntry[]>([])
  /** The `type` of the selected menu entry, or "0" on the home page. */
  const pageActive = ref('0')

  return {
    moudleMenu,
    pageActive,
    setActiveMenuList(list: readonly MenuEntry[]) {
      moudleMenu.value = list
    },
    clearActiveMenuList() {
      moudleMenu.value = []
    },
    setPageActive(type: string) {
      pageActive.value = type
    },
  }
}

function useAccountData() {
  const setOptions = shallowRef(getSetOptions())
  const loginInfo = shallowRef(getLoginInfo())
  const userInfo = shallowRef(getUserInfo())
  const signBookData = shallowRef(getSignBookData())
  const doctorList = shallowRef(getDoctorList())
  const persistentRecords = {
    setOptions: createPersistentRecord('setOptions', setOptions),
    loginInfo: createPersistentRecord('loginInfo', loginInfo),
    userInfo: createPersistentRecord('userInfo', userInfo),
    signBookData: createPersistentRecord('signBookData', signBookData),
  }

  return {
    setOptions,
    loginInfo,
    userInfo,
    signBookData,
    doctorList,
    /** Merges settings from the server into the current ones. Accepts a record or a list of keys and values. */
    toSetOptions(update: unknown) {
      persistentRecords.setOptions.keep(mergeSetOptions(getSetOptions(), update))
    },
    /** Resolves when the settings are stored on the device. Rejects if they can't be. */
    async saveSetOptions(options: SetOptions): Promise<void> {
      persistentRecords.setOptions.keep(cloneAsJson(options))
      await platform.storage.flush()
    },
    setLoginInfo(info: LoginInfo = {}) {
      persistentRecords.loginInfo.keep(cloneAsJson(info))
    },
    setUserInfo: persistentRecords.userInfo.keep,
    setSignBookData: persistentRecords.signBookData.keep,
    setDoctorList(list: Doctor[]) {
      doctorList.value = setCachedConfig('doctorList', list)
    },
    /** Restores the records from the database, for a device that has lost its storage. */
    async initConfigFromSQLite() {
      for (const record of Object.values(persistentRecords)) await record.restoreFromDatabase()
    },
  }
}

function usePermissions() {
  const menuPermission = shallowRef<MenuPermission>(new Map())
  const pageButtons = shallowRef<PageButtons>(new Map())
  return {
    menuPermission,
    pageButtons,
    setMenuPermission(menuList: readonly PermissionItem[]) {
      menuPermission.value = parseMenuPermissions(menuList)
      pageButtons.value = groupButtonsByPage(menuList)
    },
    getPageButtons(code: string, location?: ButtonConfig['location']): readonly PermissionItem[] {
      const buttons = pageButtons.value.get(code) ?? []
      return location ? buttons.filter(({ path }) => getButtonConfig(path).location === location) : buttons
    },
  }
}

export const useAppStore = defineStore('app', () => ({
  appName: 'Wendril',
  ...useDeviceState(),
  ...useMenuState(),
  ...useAccountData(),
  ...usePermissions(),
}))
