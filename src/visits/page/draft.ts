/** Stores unsaved visits per resident while the doctor works on another tab. They survive a restart of the device. */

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

interface VisitDraft {
  /** The visit as opened or last saved. */
  open: OpenedVisit
  /** The form's values when the doctor left the page. */
  record: FormRecord
  origins?: Origins
}

/** Drafts by ID number. The key is empty if no resident is selected yet. */
type DraftsByIdNumber = Record<string, VisitDraft>

const isDraft = (value: unknown): value is VisitDraft =>
  isRecord(value) && isRecord(value.open) && isRecord(value.record)

type KindWithTab = Pick<RecordKind, 'tab'>

/** Each account has its own drafts, because doctors share tablets. */
const getDraftStorageKey = ({ draftKey }: NonNullable<RecordKind['tab']>) =>
  `${draftKey}:${getLoginInfo().account}`

function readDrafts({ tab }: KindWithTab): DraftsByIdNumber {
  const storedDrafts = tab && platform.storage.get(getDraftStorageKey(tab))
  const drafts = isRecord(storedDrafts) ? storedDrafts : {}
  return Object.fromEntries(
    Object.entries(drafts).flatMap(([key, draft]) => (isDraft(draft) ? [[key, draft]] : [])),
  )
}

function writeDrafts({ tab }: KindWithTab, drafts: DraftsByIdNumber): void {
  if (!tab) return
  if (Object.keys(drafts).length) platform.storage.set(getDraftStorageKey(tab), drafts)
  else platform.storage.remove(getDraftStorageKey(tab))
}

export function storeDraft(kind: KindWithTab, draft: VisitDraft): void {
  writeDrafts(kind, { ...readDrafts(kind), [normalizeIdNumber(draft.record.certNumId)]: draft })
}

/** Called when the resident's visit was saved, or when the form has loaded the draft. */
export function deleteDraft(kind: KindWithTab, certNumId: unknown): void {
  const { [normalizeIdNumber(certNumId)]: draft, ...otherDrafts } = readDrafts(kind)
  if (draft) writeDrafts(kind, otherDrafts)
}

/** Finds the draft of the resident or stored visit that a page opens. */
export async function findDraft(kind: VisitRecordKind, query: PageQuery): Promise<VisitDraft | undefined> {
  const { type, id, certNumId, data } = query
  // A copy or conversion starts from another visit, not from a draft.
  if (data || (id && type !== 'edit')) return undefined
  const drafts = readDrafts(kind)
  const draft = id
    ? Object.values(drafts).find(({ open }) => open.id === Number(id))
    : drafts[normalizeIdNumber(certNumId)]
  if (!draft) return undefined
  const { open, record, origins } = draft
  const storedVisit = open.id === undefined ? undefined : await findVisitById(kind, open.id)
  // Drafts of earlier versions have no origins, and may have the ID of a due visit. Without that ID they are saved as a
  // new visit.
  const isVisitStored = storedVisit && !isDueVisit(storedVisit)
  const normalizedOpenedVisit = {
    ...open,
    origins: open.origins ?? {},
    id: isVisitStored ? open.id : undefined,
  }
  return { open: normalizedOpenedVisit, record, origins }
}

const hasDraftChanged = ({ open, record }: VisitDraft) =>
  buildChangeSignature(record) !== buildChangeSignature(open.record)

const allRecordKinds: readonly RecordKind[] = Object.values(recordKinds)

/** Returns the drafts with changes, of all kinds. */
export const readUnsavedDrafts = () =>
  allRecordKinds.flatMap((kind) =>
    Object.values(readDrafts(kind))
      .filter(hasDraftChanged)
      .map(({ record: { residentName, certNumId } }) => ({
        kind,
        title: `${residentName ? `${residentName}的` : ''}${kind.tab?.name}`,
        residentName,
        certNumId,
      })),
  )

/** Called when the doctor leaves the tabs, because unchanged drafts would never be opened again. */
export function deleteUnchangedDrafts(): void {
  for (const kind of allRecordKinds) {
    const drafts = Object.entries(readDrafts(kind))
    const changedDrafts = drafts.filter(([, draft]) => hasDraftChanged(draft))
    if (changedDrafts.length < drafts.length) writeDrafts(kind, Object.fromEntries(changedDrafts))
  }
}
