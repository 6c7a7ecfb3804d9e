import { recordKinds } from '@/records/kinds'
import type { ImportMapping } from './history-import/mapping'
import type { VisitKindName } from './kind'

const kindsWithImportLoader: Record<VisitKindName, { imports: () => Promise<ImportMapping> }> = recordKinds

/** Loads the keys under which a kind of visit keeps the values that all visits share. */
export const loadImportMapping = (name: VisitKindName): Promise<ImportMapping> =>
  kindsWithImportLoader[name].imports()
