import { sqlModel } from '@/database/connection'
import { ofResident } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import type { PageQuery } from '@/platform'
import type { ArchiveRow } from '@/records/archive'

/** What the contract page is opened with for a resident: the new contract goes on from their last one. */
export async function nextContract({
  certNumId,
  residentName,
  specPopClass,
}: Pick<ArchiveRow, 'certNumId' | 'residentName' | 'specPopClass'>): Promise<PageQuery> {
  const [last] = certNumId
    ? await sqlModel<{ id: number }>(
        `SELECT id FROM personSign WHERE ${ofResident()} AND ${notDeletedCondition()}
         ORDER BY lastTime DESC, id DESC LIMIT 1`,
        [certNumId],
      )
    : []
  return last ? { type: 'create', id: last.id } : { type: 'create1', certNumId, residentName, specPopClass }
}
