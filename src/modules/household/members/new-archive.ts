import { onScopeDispose } from 'vue'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { identifyResident, type Resident } from '@/widgets/residents'

/** Answers false when the doctor leaves for the new archive. */
export type OfferArchive = (residentName: string, take: (resident: Resident) => void) => Promise<boolean>

/** Whoever has no archive can get one at once, and is taken over when the doctor comes back with it. */
export function useNewArchive(): OfferArchive {
  let waiting: ((resident: Resident) => void) | undefined

  onScopeDispose(
    platform.events.on('infoTofamilySign', async ({ certNumId }) => {
      const take = waiting
      waiting = undefined
      const resident = take && (await identifyResident(certNumId))
      if (typeof resident === 'object') take?.(resident)
    }),
  )

  return async (residentName, take) => {
    const creates = await platform.feedback.ask({
      title: '没有此人记录',
      content: `是否为 ${residentName} 新建个人档案？`,
      confirm: '新建档案',
    })
    if (!creates) return true
    waiting = take
    await $goLevel2(recordKinds.profile.page, '', 'navigateTo', { type: 'create', residentName })
    return false
  }
}
