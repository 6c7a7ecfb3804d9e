import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import type { Form } from '@/forms/types'
import { residentsCalled } from '@/widgets/residents'

/** Who was typed a moment ago lacks the other half. Answers false when several residents bear the name. */
export async function completeResident({ record, fill }: Form): Promise<boolean> {
  const [residentName, certNumId] = [text(record.residentName), text(record.certNumId)]
  if (!residentName === !certNumId) return true
  const found = await residentsCalled(residentName || certNumId)
  if (found.length > 1) $toast(`有${found.length}位居民叫“${residentName}”，请选择`)
  else if (found[0]) fill({ residentName: found[0].residentName, certNumId: found[0].certNumId })
  return found.length < 2
}
