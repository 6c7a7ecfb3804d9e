/** Offers unsaved records to the doctor after the device has closed the application. */
import { deleteInterruptedForm, readInterruptedForms } from '@/forms/interrupted-forms'
import { getOpenRecord } from '@/navigation/open-record'
import { navigationState } from '@/navigation/shared-state'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { deleteDraft, readUnsavedDrafts } from '@/visits/page/draft'

interface UnsavedRecord {
  title: string
  goOn: () => Promise<void>
  drop: () => void
}

/** Returns the interrupted forms, and the drafts of visits that were left for another tab. */
const findUnsavedRecords = (): UnsavedRecord[] => [
  ...readInterruptedForms().map((interrupted) => {
    const { title, route, certNumId, query } = interrupted
    return {
      title,
      goOn: () => $goLevel2(`/${route}`, certNumId, 'navigateTo', { ...query, interrupted }),
      drop: () => deleteInterruptedForm(interrupted),
    }
  }),
  ...readUnsavedDrafts().map(({ kind, title, residentName, certNumId }) => ({
    title,
    goOn: () =>
      $goLevel2(kind.page, String(certNumId ?? ''), 'navigateTo', {
        type: 'create',
        residentName,
        certNumId,
      }),
    drop: () => deleteDraft(kind, certNumId),
  })),
]

/**
 * Shows the menu of the open record's module, so that the doctor can go to its list. The home page, from which the
 * record was opened, has no menu.
 */
function showModuleMenu(): void {
  const module = navigationState.navMenuList.find(({ id }) => id === getOpenRecord()?.moduleId)
  if (module) useAppStore().setActiveMenuList(module.pageList)
}

/** Titles of the records that aren't offered again before the next start. */
const postponedTitles = new Set<string>()

/** Offers one record after the other, until the doctor continues with one. */
export async function offerInterruptedForms(): Promise<void> {
  for (const { title, goOn, drop } of findUnsavedRecords().filter(
    ({ title }) => !postponedTitles.has(title),
  )) {
    const answer = await platform.feedback.decide<'continue' | 'drop'>({
      title: '继续上次的填写？',
      content: `${title}还没有保存，应用就被关闭了`,
      options: [
        { answer: 'continue', label: '继续填写', tip: '回到关闭前的内容', tone: 'primary' },
        { answer: 'drop', label: '放弃', tip: '不保留这些内容', tone: 'warning' },
      ],
      cancel: '以后再说',
    })
    if (answer === 'continue') return goOn().then(showModuleMenu)
    if (answer === 'drop') drop()
    else postponedTitles.add(title)
  }
}
