/** What has become of a household's contracts, in the words of the server's dictionary. */
import { toRecords, toText } from '@/common/values'
import { createDictionaryOptions } from '@/dictionary/dict-data'
import { createOptions } from '@/dictionary/options/option'
import type { StoredRecord } from './stored'

const signingStates = createDictionaryOptions(
  'signing_status',
  createOptions('1 未续约', '2 已续约', '3 已解约'),
)

export const getSigningState = ({ signingStatus }: StoredRecord): string | undefined =>
  signingStates().find(({ value }) => value === toText(signingStatus))?.text

/** A terminated contract has ended, whatever term it was signed for. */
export const omitTerminatedContracts = (contracts: unknown): StoredRecord[] =>
  toRecords(contracts).filter((contract) => getSigningState(contract) !== '已解约')
