/** What a doctor has begun to write waits here while they are on a tab beside it, also when the device is switched off. */
import { isSameIdNumber } from '@/common/id-card'
import { isRecord } from '@/common/values'
import type { FormRecord } from '@/forms/types'
import { type PageQuery, platform } from '@/platform'
import { type VisitKind, visitSource } from '../kind'
import { visitWithId } from '../stored-visits'
import type { OpenVisit } from './save-visit'

interface Draft {
  open: OpenVisit
  /** As the doctor left it. */
  record: FormRecord
}

type Kept = Pick<VisitKind, 'name' | 'draftKey'>

function read({ draftKey }: Kept, certNumId: unknown): Draft | undefined {
  const draft = draftKey && platform.storage.get(draftKey)
  if (!isRecord(draft) || !isRecord(draft.record) || !isRecord(draft.open)) return undefined
  return isSameIdNumber(String(certNumId ?? ''), draft.record.certNumId)
    ? (draft as unknown as Draft)
    : undefined
}

export function keepDraft({ draftKey }: Kept, draft: Draft): void {
  if (draftKey) platform.storage.set(draftKey, draft)
}

/** The resident's visit was stored meanwhile, or the form has the draft. */
export function dropDraft(kind: Kept, certNumId: unknown): void {
  if (kind.draftKey && read(kind, certNumId)) platform.storage.remove(kind.draftKey)
}

/** For a page that is opened for a resident, not for one of their visits. */
export async function takeDraft(kind: Kept, { id, certNumId }: PageQuery): Promise<Draft | undefined> {
  const draft = id ? undefined : read(kind, certNumId)
  if (!draft) return undefined
  dropDraft(kind, certNumId)
  const { open, record } = draft
  const isStored = open.id !== undefined && (await visitWithId(visitSource(kind.name), open.id))
  return { open: { ...open, id: isStored ? open.id : undefined }, record }
}
