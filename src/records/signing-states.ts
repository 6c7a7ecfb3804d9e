/** The states of contracts, as the server's dictionary names them. */
import { toRecords, toText } from '@/common/values'
import { createDictionaryOptionsGetter } from '@/dictionary/dictionary-options'
import { createOptions } from '@/dictionary/options/option'
import type { StoredRecord } from './stored-record'

const getContractStateOptions = createDictionaryOptionsGetter(
  'signing_status',
  createOptions('1 未续约', '2 已续约', '3 已解约'),
)

export const getContractStateText = ({ signingStatus }: StoredRecord): string | undefined =>
  getContractStateOptions().find(({ value }) => value === toText(signingStatus))?.text

/** A terminated contract doesn't count, even if its term hasn't ended. */
export const omitTerminatedContracts = (contracts: unknown): StoredRecord[] =>
  toRecords(contracts).filter((contract) => getContractStateText(contract) !== '已解约')
