/** The kinds of records that are simulated, and which of their keys are edited and compared. */
import { toRecords } from '@/common/values'
import type { StoredRecord } from '@/records/stored-record'
import type { UploadKindName } from '../kinds'
import type { ServerRecordFormat } from './server'

/** The server never returns `photo`. */
export const EDITED_KEYS = ['remark', 'phone', 'weight', 'photo']

interface SimulatedKind extends ServerRecordFormat {
  name: UploadKindName
  /** The key that identifies the resident. */
  residentKey: 'certNumId' | 'headCertNum'
  dayKey?: 'followupDate' | 'signaTime'
  /** The key of a list inside the record, such as its drugs. */
  itemsKey: string
  blank: StoredRecord
}

const visitKeys = { residentKey: 'certNumId', dayKey: 'followupDate' } as const

export const SIMULATED_KINDS: Record<string, SimulatedKind> = {
  profile: {
    ...{ name: 'profile', residentKey: 'certNumId', itemsKey: 'drugs', blank: {} },
    ...{ list: 'basicInfoList', latest: 'basicInfoVO', knownBy: 'certNumId' },
  },
  followUp: {
    ...{ ...visitKeys, name: 'hypertension', itemsKey: 'hyptensFollowUpCurdrugstatList', blank: {} },
    ...{ list: 'followUpList', page: 'hyptensFollowUp', latest: 'hyptensFollowUpVO' },
  },
  commonFollowUp: {
    ...{ ...visitKeys, name: 'general', itemsKey: 'drugs', blank: {}, list: 'dataList', page: 'records' },
  },
  familyFile: {
    ...{ name: 'household', residentKey: 'headCertNum', itemsKey: 'contractFormList', blank: {} },
    ...{ list: 'familyList', knownBy: 'houseNum' },
  },
  personSign: {
    ...{ name: 'contract', residentKey: 'certNumId', dayKey: 'signaTime', itemsKey: 'drugs' },
    ...{ blank: { contractDocId: 'D1' }, list: 'perContractFormList', page: 'pcfList' },
  },
}

/** Returns the resident's ID number and the record's day, without a time. */
export const getSlotKey = ({ residentKey, dayKey }: SimulatedKind, form: StoredRecord) =>
  `${form[residentKey]}|${dayKey ? form[dayKey] : ''}`.toUpperCase().slice(0, 29)

export const getItemName = ({ drugName, signaTime, certNumId }: StoredRecord) =>
  String(drugName ?? signaTime ?? certNumId)

export const getItemNames = (form: StoredRecord, listKey: string) => toRecords(form[listKey]).map(getItemName)
