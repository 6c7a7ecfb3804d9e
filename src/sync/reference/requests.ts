/** The server's reference data, in the order in which it is fetched. */

import type { Server, ServerReply } from '@/api/server'
import { isRecord, toRecords } from '@/common/values'
import { setCachedConfig } from '@/config/cache'
import type { Dictionary, DictionaryItem, DoctorTeam, ServiceItem, ServicePackages } from '@/config/types'
import { setDictionaryMap } from '@/dictionary/mapping'
import { platform } from '@/platform'
import { saveParameters } from './parameters'
import { saveSystemData } from './system-data'

export interface ReferenceRequest {
  title: string
  path: string
  timeout?: number
  /** False when the answer had nothing to keep: then the earlier data stays. */
  keep(data: unknown, server: Server): boolean | Promise<boolean>
  /** What is said above the page. Every outcome also stands in the list of steps. */
  toasts: {
    done?: string
    refused?(answer: ServerReply, reason: string): string
    /** There was no answer. */
    failed(reason: string): string
  }
}

const SHORT_TIMEOUT_MS = 15_000

/** Nobody could log in offline any more without the list. */
function keepUsers(list: unknown, { addressKey, posturl }: Server): boolean {
  const users = toRecords(list)
  if (!users.length) return false
  platform.storage.set('userInfoList', JSON.stringify(users))
  setCachedConfig(addressKey, posturl)
  return true
}

function keepDictionaries(list: unknown): boolean {
  const dictionaries = toRecords<Dictionary>(list)
  if (!dictionaries.length) return false
  const asOption = (item: DictionaryItem) => ({ ...item, value: item.dictKey, text: item.dictValue })
  setCachedConfig(
    'dictionaryMap',
    dictionaries.map((one) => ({ ...one, children: toRecords<DictionaryItem>(one.children).map(asOption) })),
  )
  setDictionaryMap()
  return true
}

function keepServicePackages(packages: unknown): boolean {
  if (!isRecord(packages) || !Object.keys(packages).length) return false
  const { doctorTeamList, ccspList } = packages
  setCachedConfig('serviceData', {
    ...packages,
    doctorTeamList: toRecords<DoctorTeam>(doctorTeamList).map((team) => ({
      ...team,
      hds: toRecords(team.hds),
    })),
    ccspList: toRecords<ServicePackages>(ccspList).map((one) => ({
      ...one,
      hdoctorSerItemList: toRecords<ServiceItem>(one.hdoctorSerItemList),
    })),
  })
  return true
}

const connectionFailed = (reason: string) => `连接失败: ${reason}`

export const referenceRequests: readonly ReferenceRequest[] = [
  {
    title: '登录用户',
    path: 'app/down/user/list',
    timeout: SHORT_TIMEOUT_MS,
    keep: keepUsers,
    toasts: {
      done: '用户同步完成',
      refused: (_answer, reason) => reason,
      failed: (reason) => `登录用户信息：${reason}`,
    },
  },
  {
    title: '字典',
    path: 'app/down/dictionary-map',
    keep: keepDictionaries,
    toasts: { failed: (reason) => `字典数据: ${reason}` },
  },
  {
    title: '系统数据',
    path: 'app/down/sys/data',
    keep: saveSystemData,
    toasts: {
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
    toasts: { failed: connectionFailed },
  },
  {
    title: '签约服务包',
    path: 'app/down/sys/famContractSerData',
    timeout: SHORT_TIMEOUT_MS,
    keep: keepServicePackages,
    toasts: { failed: connectionFailed },
  },
]
