import { recordKinds } from '@/records/kinds'
import type { Places } from './history-import/place'
import type { VisitName } from './kind'

const kinds: Record<VisitName, { imports: () => Promise<Places> }> = recordKinds

/** Where a kind of visit has the values that forms take over from earlier visits of any kind. */
export const importSource = (name: VisitName): Promise<Places> => kinds[name].imports()
