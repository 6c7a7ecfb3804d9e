/**
 * What a doctor has begun to write waits here while they are on a tab beside it, for each resident by themselves. It
 * is still there after the device was switched off.
 */

import { buildChangeSignature } from '@/common/change-signature'
import { normalizeIdNumber } from '@/common/id-card'
import { isRecord } from '@/common/values'
import { getLoginInfo } from '@/config/cache'
import type { FormRecord, Origins } from '@/forms/types'
import { type PageQuery, platform } from '@/platform'
import { type RecordKind, recordKinds } from '@/records/kinds'
import type { VisitRecordKind } from '../kind'
import { findVisitById, isDueVisit } from '../stored-visits'
import type { OpenedVisit } from './open-visit'

interface Draft {
  open: OpenedVisit
  /** As the doctor left it. */
  record: FormRecord
  origins?: Origins
}

/** By ID number; that of a visit without a name is empty. */
type Drafts = Record<string, Draft>

const isDraft = (value: unknown): value is Draft =>
  isRecord(value) && isRecord(value.open) && isRecord(value.record)

type Kept = Pick<RecordKind, 'tab'>

/** Tablets are shared, and what a doctor has begun is nobody else's. */
const placeOf = ({ draftKey }: NonNullable<RecordKind['tab']>) => `${draftKey}:${getLoginInfo().account}`

function read({ tab }: Kept): Drafts {
  const stored = tab && platform.storage.get(placeOf(tab))
  const drafts = isRecord(stored) ? stored : {}
  return Object.fromEntries(
    Object.entries(drafts).flatMap(([key, draft]) => (isDraft(draft) ? [[key, draft]] : [])),
  )
}

function write({ tab }: Kept, drafts: Drafts): void {
  if (!tab) return
  if (Object.keys(drafts).length) platform.storage.set(placeOf(tab), drafts)
  else platform.storage.remove(placeOf(tab))
}

export function storeDraft(kind: Kept, draft: Draft): void {
  write(kind, { ...read(kind), [normalizeIdNumber(draft.record.certNumId)]: draft })
}

/** The resident's visit was stored meanwhile, or the form has the draft. */
export function deleteDraft(kind: Kept, certNumId: unknown): void {
  const { [normalizeIdNumber(certNumId)]: dropped, ...others } = read(kind)
  if (dropped) write(kind, others)
}

/** For a page that is opened for a resident, or for the visit that the draft belongs to. */
export async function findDraft(source: VisitRecordKind, query: PageQuery): Promise<Draft | undefined> {
  const { type, id, certNumId, data } = query
  // Who copies or converts another visit wants that one.
  if (data || (id && type !== 'edit')) return undefined
  const drafts = read(source)
  const draft = id
    ? Object.values(drafts).find(({ open }) => open.id === Number(id))
    : drafts[normalizeIdNumber(certNumId)]
  if (!draft) return undefined
  const { open, record, origins } = draft
  const stored = open.id === undefined ? undefined : await findVisitById(source, open.id)
  // Those from before an update have no origins, and may have been begun in a visit that is only due by now.
  const isStored = stored && !isDueVisit(stored)
  const opened = { ...open, origins: open.origins ?? {}, id: isStored ? open.id : undefined }
  return { open: opened, record, origins }
}

const isChanged = ({ open, record }: Draft) =>
  buildChangeSignature(record) !== buildChangeSignature(open.record)

const kinds: readonly RecordKind[] = Object.values(recordKinds)

/** Those in which something was written. */
export const readUnsavedDrafts = () =>
  kinds.flatMap((kind) =>
    Object.values(read(kind))
      .filter(isChanged)
      .map(({ record: { residentName, certNumId } }) => ({
        kind,
        title: `${residentName ? `${residentName}的` : ''}${kind.tab?.name}`,
        residentName,
        certNumId,
      })),
  )

/** Nobody comes back to the others once the tabs are left. */
export function deleteUnchangedDrafts(): void {
  for (const kind of kinds) {
    const drafts = Object.entries(read(kind))
    const changed = drafts.filter(([, draft]) => isChanged(draft))
    if (changed.length < drafts.length) write(kind, Object.fromEntries(changed))
  }
}
