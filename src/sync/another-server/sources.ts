/** The server addresses that this device's records were downloaded from. One server may have several addresses. */
import { INITIAL_ADDRESS, type SyncServer } from '@/api/server'
import { toText } from '@/common/values'
import { getPcWebUrl, getSysWebUrl, setCachedConfig } from '@/config/cache'
import { platform } from '@/platform'
import { readSyncForm } from '../sync-form'

const RECORD_SOURCES_KEY = 'recordSources'

/** Ignores upper and lower case, a slash at the end and the default port. */
const normalizeAddress = (address: string) =>
  (URL.parse(address)?.href ?? address).toLowerCase().replace(/\/+$/, '')

const readSourceAddresses = (): string[] =>
  (platform.storage.get(RECORD_SOURCES_KEY) as string[] | undefined) ??
  [getSysWebUrl(), getPcWebUrl()].filter(Boolean).map(normalizeAddress)

const saveSourceAddresses = (addresses: readonly string[]) =>
  platform.storage.set(RECORD_SOURCES_KEY, addresses)

/**
 * Saves the current sources before the doctor sets another upload address, which would otherwise count as a source, too.
 */
export const saveRecordSources = (): void => saveSourceAddresses(readSourceAddresses())

/** Also returns true if there is no source yet, because then there are no records either. */
export function isSourceOfRecords(address: string): boolean {
  const sourceAddresses = readSourceAddresses()
  if (!sourceAddresses.length) return true
  // Earlier versions stored no sources, only the upload address. If the last synchronisation used another address, the
  // doctor may have typed the upload address, and no record came from there.
  const { posturl } = readSyncForm()
  const areSourcesUncertain =
    !platform.storage.get(RECORD_SOURCES_KEY) &&
    posturl !== INITIAL_ADDRESS &&
    !sourceAddresses.includes(normalizeAddress(posturl))
  return !areSourcesUncertain && sourceAddresses.includes(normalizeAddress(address))
}

export const addRecordSource = (address: string): void =>
  saveSourceAddresses([...readSourceAddresses(), normalizeAddress(address)])

/** Saves the server as a source, and uploads to it from now on, unless the doctor has set another upload address. */
export function saveServerAsSource({ posturl, addressKey }: SyncServer): void {
  const sourceAddresses = readSourceAddresses()
  const uploadAddress = toText(platform.storage.get(addressKey))
  const canReplaceUploadAddress = !uploadAddress || sourceAddresses.includes(normalizeAddress(uploadAddress))
  // A new source at this point means that the device had no records before: otherwise, `checkSyncServer` would have
  // added it.
  if (!sourceAddresses.includes(normalizeAddress(posturl))) saveSourceAddresses([normalizeAddress(posturl)])
  if (canReplaceUploadAddress && uploadAddress !== posturl) setCachedConfig(addressKey, posturl)
}
