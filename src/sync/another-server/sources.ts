/** The server addresses that this device's records were downloaded from. One server may have several addresses. */
import { INITIAL_ADDRESS, type Server } from '@/api/server'
import { toText } from '@/common/values'
import { getPcWebUrl, getSysWebUrl, setCachedConfig } from '@/config/cache'
import { platform } from '@/platform'
import { readSyncForm } from '../sync-form'

const SOURCES_KEY = 'recordSources'

/** Ignores upper and lower case, a slash at the end and the default port. */
const normalizeAddress = (address: string) =>
  (URL.parse(address)?.href ?? address).toLowerCase().replace(/\/+$/, '')

const readSources = (): string[] =>
  (platform.storage.get(SOURCES_KEY) as string[] | undefined) ??
  [getSysWebUrl(), getPcWebUrl()].filter(Boolean).map(normalizeAddress)

const saveSources = (addresses: readonly string[]) => platform.storage.set(SOURCES_KEY, addresses)

/**
 * Saves the current sources before the doctor sets another upload address, which would otherwise count as a source, too.
 */
export const saveRecordSources = (): void => saveSources(readSources())

/** Also returns true if there is no source yet, because then there are no records either. */
export function isSourceOfRecords(address: string): boolean {
  const sourceAddresses = readSources()
  if (!sourceAddresses.length) return true
  // Earlier versions stored no sources, only the upload address. If the last synchronisation used another address, the
  // doctor may have typed the upload address, and no record came from there.
  const { posturl } = readSyncForm()
  const areSourcesUncertain =
    !platform.storage.get(SOURCES_KEY) &&
    posturl !== INITIAL_ADDRESS &&
    !sourceAddresses.includes(normalizeAddress(posturl))
  return !areSourcesUncertain && sourceAddresses.includes(normalizeAddress(address))
}

export const addRecordSource = (address: string): void =>
  saveSources([...readSources(), normalizeAddress(address)])

/** Saves the server as a source, and uploads to it from now on, unless the doctor has set another upload address. */
export function saveServerAsSource({ posturl, addressKey }: Server): void {
  const sourceAddresses = readSources()
  const uploadAddress = toText(platform.storage.get(addressKey))
  const canReplaceUploadAddress = !uploadAddress || sourceAddresses.includes(normalizeAddress(uploadAddress))
  // A new source at this point means that the device had no records before: otherwise, `checkSyncServer` would have
  // added it.
  if (!sourceAddresses.includes(normalizeAddress(posturl))) saveSources([normalizeAddress(posturl)])
  if (canReplaceUploadAddress && uploadAddress !== posturl) setCachedConfig(addressKey, posturl)
}
