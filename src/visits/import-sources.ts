import { recordKinds } from '@/records/kinds'
import type { ImportMapping } from './history-import/place'
import type { VisitKindName } from './kind'

const kinds: Record<VisitKindName, { imports: () => Promise<ImportMapping> }> = recordKinds

/** Where a kind of visit has the values that forms take over from earlier visits of any kind. */
export const loadImportMapping = (name: VisitKindName): Promise<ImportMapping> => kinds[name].imports()
