/**
 * What a doctor has begun to write waits here while they are on a tab beside it, for each resident by themselves. It
 * is still there after the device was switched off.
 */
import { buildChangeSignature } from '@/common/change-signature'
import { isRecord, text } from '@/common/values'
import type { FormRecord } from '@/forms/types'
import { type PageQuery, platform } from '@/platform'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { type VisitName, visitSource } from '../kind'
import { visitWithId } from '../stored-visits'
import type { OpenVisit } from './save-visit'

interface Draft {
  open: OpenVisit
  /** As the doctor left it. */
  record: FormRecord
}

/** By ID number; that of a visit without a name is empty. */
type Drafts = Record<string, Draft>

const keyOf = (certNumId: unknown) => text(certNumId).toUpperCase()

const isDraft = (value: unknown): value is Draft =>
  isRecord(value) && isRecord(value.open) && isRecord(value.record)

function read({ draftKey }: RecordKind): Drafts {
  const stored = draftKey && platform.storage.get(draftKey)
  const drafts = isRecord(stored) ? stored : {}
  return Object.fromEntries(
    Object.entries(drafts).flatMap(([key, draft]) => (isDraft(draft) ? [[key, draft]] : [])),
  )
}

function write({ draftKey }: RecordKind, drafts: Drafts): void {
  if (!draftKey) return
  if (Object.keys(drafts).length) platform.storage.set(draftKey, drafts)
  else platform.storage.remove(draftKey)
}

export function keepDraft(name: VisitName, draft: Draft): void {
  const kind = visitSource(name)
  write(kind, { ...read(kind), [keyOf(draft.record.certNumId)]: draft })
}

/** The resident's visit was stored meanwhile, or the form has the draft. */
export function dropDraft(name: VisitName, certNumId: unknown): void {
  const kind = visitSource(name)
  const { [keyOf(certNumId)]: dropped, ...others } = read(kind)
  if (dropped) write(kind, others)
}

/** For a page that is opened for a resident, or for the visit that the draft belongs to. */
export async function takeDraft(name: VisitName, { id, certNumId }: PageQuery): Promise<Draft | undefined> {
  const source = visitSource(name)
  const draft = read(source)[keyOf(certNumId)]
  if (!draft || (id && Number(id) !== draft.open.id)) return undefined
  dropDraft(name, certNumId)
  const { open, record } = draft
  const isStored = open.id !== undefined && (await visitWithId(source, open.id))
  return { open: { ...open, id: isStored ? open.id : undefined }, record }
}

const isChanged = ({ open, record }: Draft) =>
  buildChangeSignature(record) !== buildChangeSignature(open.record)

const kinds: readonly RecordKind[] = Object.values(recordKinds)

/** Those in which something was written. */
export const unsavedDrafts = () =>
  kinds.flatMap(({ page, tab, ...kind }) =>
    Object.values(read({ page, ...kind }))
      .filter(isChanged)
      .map(({ record }) => ({
        page,
        title: `${record.residentName ? `${record.residentName}的` : ''}${tab}`,
        residentName: record.residentName,
        certNumId: record.certNumId,
      })),
  )

/** What is left once the doctor leaves the tabs. With `unsavedToo` nothing is. */
export function clearDrafts({ unsavedToo = false } = {}): void {
  for (const kind of kinds) {
    const drafts = read(kind)
    const kept = Object.entries(drafts).filter(([, draft]) => !unsavedToo && isChanged(draft))
    if (kept.length < Object.keys(drafts).length) write(kind, Object.fromEntries(kept))
  }
}
