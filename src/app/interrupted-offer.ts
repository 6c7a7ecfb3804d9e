/** Offers a doctor the records that were being written when the device closed the application. */
import { deleteInterruptedForm, readInterruptedForms } from '@/forms/interrupted'
import { getOpenRecord } from '@/navigation/open-record'
import { navigationState } from '@/navigation/shared-state'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { deleteDraft, readUnsavedDrafts } from '@/visits/page/draft'

interface Left {
  title: string
  goOn: () => Promise<void>
  drop: () => void
}

/** Those on tabs beside an open visit wait by themselves. */
const leftRecords = (): Left[] => [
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

/** The home page has no module's menu, and whoever has saved the record may come to its list. */
function openMenu(): void {
  const module = navigationState.navMenuList.find(({ id }) => id === getOpenRecord()?.moduleId)
  if (module) useAppStore().setActiveMenuList(module.pageList)
}

/** By title. They are offered again at the next start. */
const postponed = new Set<string>()

/** Once the doctor is at the home page: one after the other until they go on with one. */
export async function offerInterruptedForms(): Promise<void> {
  for (const { title, goOn, drop } of leftRecords().filter(({ title }) => !postponed.has(title))) {
    const answer = await platform.feedback.decide<'continue' | 'drop'>({
      title: '继续上次的填写？',
      content: `${title}还没有保存，应用就被关闭了`,
      options: [
        { answer: 'continue', label: '继续填写', tip: '回到关闭前的内容', tone: 'primary' },
        { answer: 'drop', label: '放弃', tip: '不保留这些内容', tone: 'warning' },
      ],
      cancel: '以后再说',
    })
    if (answer === 'continue') return goOn().then(openMenu)
    if (answer === 'drop') drop()
    else postponed.add(title)
  }
}
