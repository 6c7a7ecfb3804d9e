/** Requests for the server's reference data, in the order in which they are sent. */

import type { ServerReply, SyncServer } from '@/api/server'
import { isRecord, toRecords } from '@/common/values'
import { setCachedConfig } from '@/config/cache'
import type { Dictionary, DictionaryItem, DoctorTeam, ServiceItem, ServicePackage } from '@/config/types'
import { setDictionaryMap } from '@/dictionary/mapping'
import { platform } from '@/platform'
import { saveParameters } from './parameters'
import { saveSystemData } from './system-data'

/**
 * One request and the way its reply is stored. `fetchAndSaveReference` calls `keep` only for an
 * accepted reply, after it has removed null entries from the lists.
 */
export interface ReferenceDataRequest {
  title: string
  path: string
  timeout?: number
  /** Saves the data. Returns false if there was none, and keeps the earlier data. */
  keep(data: unknown, server: SyncServer): boolean | Promise<boolean>
  /** Toasts that show the result, in addition to the list of steps. */
  toasts: {
    /**
     * Without this text, or without `refused`, the result appears only in the step. `failed` is
     * required, so a lost connection shows a toast for each request.
     */
    done?: string
    refused?(reply: ServerReply, reason: string): string
    /** Used if no reply came. */
    failed(reason: string): string
  }
}

const SHORT_TIMEOUT_MS = 15_000

/** Keeps the earlier users if the list is empty, because nobody could log in offline without them. */
function saveUsers(list: unknown, { addressKey, posturl }: SyncServer): boolean {
  const users = toRecords(list)
  if (!users.length) return false
  platform.storage.set('userInfoList', JSON.stringify(users))
  // Stored only together with a list of users. A server that sends none therefore doesn't become
  // the known address, and the earlier address stays with the earlier users.
  setCachedConfig(addressKey, posturl)
  return true
}

function saveDictionaries(list: unknown): boolean {
  const dictionaries = toRecords<Dictionary>(list)
  if (!dictionaries.length) return false
  // Adds `value` and `text` to the item and keeps its own fields. An item with `dictKey` "1" and
  // `dictValue` "A" also gets `value` "1" and `text` "A".
  const toOption = (item: DictionaryItem) => ({ ...item, value: item.dictKey, text: item.dictValue })
  setCachedConfig(
    'dictionaryMap',
    dictionaries.map((dictionary) => ({
      ...dictionary,
      children: toRecords<DictionaryItem>(dictionary.children).map(toOption),
    })),
  )
  // Gets no arguments, so it is called only after the new dictionaries are stored.
  setDictionaryMap()
  return true
}

function saveServicePackages(packages: unknown): boolean {
  // An object with any key counts as data. If it has only empty lists, it still replaces the
  // earlier packages, unlike the empty lists of users and dictionaries.
  if (!isRecord(packages) || !Object.keys(packages).length) return false
  const { doctorTeamList, ccspList } = packages
  setCachedConfig('serviceData', {
    ...packages,
    doctorTeamList: toRecords<DoctorTeam>(doctorTeamList).map((team) => ({
      ...team,
      hds: toRecords(team.hds),
    })),
    ccspList: toRecords<ServicePackage>(ccspList).map((servicePackage) => ({
      ...servicePackage,
      hdoctorSerItemList: toRecords<ServiceItem>(servicePackage.hdoctorSerItemList),
    })),
  })
  return true
}

const getConnectionFailedText = (reason: string) => `连接失败: ${reason}`

/**
 * `fetchAllReferenceData` pairs requests and steps by their index, so the steps have to be in the
 * same order as this list.
 */
export const referenceRequests: readonly ReferenceDataRequest[] = [
  {
    title: '登录用户',
    path: 'app/down/user/list',
    timeout: SHORT_TIMEOUT_MS,
    keep: saveUsers,
    toasts: {
      done: '用户同步完成',
      refused: (_reply, reason) => reason,
      failed: (reason) => `登录用户信息：${reason}`,
    },
  },
  {
    title: '字典',
    path: 'app/down/dictionary-map',
    keep: saveDictionaries,
    toasts: { failed: (reason) => `字典数据: ${reason}` },
  },
  {
    title: '系统数据',
    path: 'app/down/sys/data',
    keep: saveSystemData,
    toasts: {
      // With a message, the toast ends with it. Without one, status 500 adds ": HTTP 500", while
      // 200 adds nothing, as it would explain nothing.
      refused: ({ msg, status }) =>
        `系统数据同步失败${msg ? `: ${msg}` : status === 200 ? '' : `: HTTP ${status}`}`,
      failed: () => '系统数据同步失败: 网络错误',
    },
  },
  {
    title: '机构设置',
    path: 'app/down/params/list',
    timeout: SHORT_TIMEOUT_MS,
    keep: saveParameters,
    toasts: { failed: getConnectionFailedText },
  },
  {
    title: '签约服务包',
    path: 'app/down/sys/famContractSerData',
    timeout: SHORT_TIMEOUT_MS,
    keep: saveServicePackages,
    toasts: { failed: getConnectionFailedText },
  },
]
