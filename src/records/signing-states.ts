/** What has become of a household's contracts, in the words of the server's dictionary. */
import { recordsOf, text } from '@/common/values'
import { listedUnder } from '@/dictionary/dict-data'
import { options } from '@/dictionary/options/option'
import type { StoredRecord } from './stored'

const signingStates = listedUnder('signing_status', options('1 未续约', '2 已续约', '3 已解约'))

export const signingStateOf = ({ signingStatus }: StoredRecord): string | undefined =>
  signingStates().find(({ value }) => value === text(signingStatus))?.text

/** A terminated contract has ended, whatever term it was signed for. */
export const withoutTerminated = (contracts: unknown): StoredRecord[] =>
  recordsOf(contracts).filter((contract) => signingStateOf(contract) !== '已解约')
