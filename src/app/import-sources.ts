/** Where the kinds of visits stand that take values over from each other. */
import { registerImportSources } from '@/visits/import-sources'

/**
 * Registers functions instead of the imports themselves, so a module is loaded when its function
 * is called and not at registration. The paths are written out, because a bundler finds the
 * modules by them.
 */
export const registerImports = (): void =>
  registerImportSources({
    hypertension: async () => (await import('@/modules/hypertension/import')).hypertensionImport,
    diabetes: async () => (await import('@/modules/diabetes/import')).diabetesImport,
    general: async () => (await import('@/modules/general/import')).generalImport,
    copd: async () => (await import('@/modules/copd/import')).copdImport,
    copdActive: async () => (await import('@/modules/copd-active/import')).copdActiveImport,
    copdScreening: async () => (await import('@/modules/copd-screening/import')).copdScreeningImport,
  })
