/** The addresses of the servers that this device's records are from. Several may lead to the same one. */
import { NO_ADDRESS, type Server } from '@/api/server'
import { toText } from '@/common/values'
import { getPcWebUrl, getSysWebUrl, setCachedConfig } from '@/config/cache'
import { platform } from '@/platform'
import { readSyncForm } from '../sync-form'

const KEY = 'recordSources'

/** People type a slash at the end, capitals or the usual port, or leave them out. */
const toKey = (address: string) => (URL.parse(address)?.href ?? address).toLowerCase().replace(/\/+$/, '')

const sources = (): string[] =>
  (platform.storage.get(KEY) as string[] | undefined) ??
  [getSysWebUrl(), getPcWebUrl()].filter(Boolean).map(toKey)

const keep = (addresses: readonly string[]) => platform.storage.set(KEY, addresses)

/** Before somebody sets another address for uploads, from which no record has come. */
export const saveRecordSources = (): void => keep(sources())

/** Also where there is none yet, and so no record. */
export function isSourceOfRecords(address: string): boolean {
  const known = sources()
  if (!known.length) return true
  // Before there was this list, somebody may have typed an address for uploads from which no record has come.
  const { posturl } = readSyncForm()
  const isDoubtful = !platform.storage.get(KEY) && posturl !== NO_ADDRESS && !known.includes(toKey(posturl))
  return !isDoubtful && known.includes(toKey(address))
}

export const addRecordSource = (address: string): void => keep([...sources(), toKey(address)])

/** Once records have come from a server, they also go there, unless somebody has set another address for that. */
export function saveServerAsSource({ posturl, addressKey }: Server): void {
  const known = sources()
  const target = toText(platform.storage.get(addressKey))
  const isOurs = !target || known.includes(toKey(target))
  // Nobody was asked about the address, so there was no record before.
  if (!known.includes(toKey(posturl))) keep([toKey(posturl)])
  if (isOurs && target !== posturl) setCachedConfig(addressKey, posturl)
}
