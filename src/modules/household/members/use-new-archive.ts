import { onScopeDispose } from 'vue'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { identifyResident, type Resident } from '@/widgets/residents'

/** Offers to create an archive for an unknown name. Returns false if the doctor leaves the household to do so. */
export type OfferNewArchive = (
  residentName: string,
  onCreated: (resident: Resident) => void,
) => Promise<boolean>

/** Passes the resident to `onCreated` when the doctor returns from the new archive's page. */
export function useNewArchiveOffer(): OfferNewArchive {
  let onArchiveCreated: ((resident: Resident) => void) | undefined

  onScopeDispose(
    platform.events.on('infoTofamilySign', async ({ certNumId }) => {
      const onCreated = onArchiveCreated
      onArchiveCreated = undefined
      const resident = onCreated && (await identifyResident(certNumId))
      if (typeof resident === 'object') onCreated?.(resident)
    }),
  )

  return async (residentName, onCreated) => {
    const isConfirmed = await platform.feedback.ask({
      title: '没有此人记录',
      content: `是否为 ${residentName} 新建个人档案？`,
      confirm: '新建档案',
    })
    if (!isConfirmed) return true
    onArchiveCreated = onCreated
    await $goLevel2(recordKinds.profile.page, '', 'navigateTo', { type: 'create', residentName })
    return false
  }
}
