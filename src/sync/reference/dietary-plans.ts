/*
 * Turns the server's dietary plans into rows and swaps them in for the stored ones, together with
 * the disease categories derived from them. Both tables change in one transaction, so a failed
 * write leaves neither half replaced. The error is only logged, so the caller goes on with its
 * remaining lists.
 */
import { safeParse } from '@/common/text'
import { initTable } from '@/database/connection'
import { runInTransaction } from '@/database/write-queue'

type DietaryPlan = Record<string, unknown>

function toRow(plan: DietaryPlan, now: number) {
  const planDetails = safeParse<DietaryPlan>(plan.data)
  const getDetail = (name: string) => planDetails[name] || ''
  return {
    itemId: plan.id,
    data: JSON.stringify(plan),
    diseaseType: planDetails.diseaseType || plan.diseaseType || '',
    diseaseName: planDetails.diseaseName || plan.diseaseName || '',
    symptom: getDetail('symptom'),
    subSymptom: getDetail('subSymptom'),
    content: getDetail('content'),
    dose: getDetail('dose'),
    times: getDetail('times'),
    memo: planDetails.memo || plan.remark || '',
    createTime: now,
    updateTime: now,
  }
}

/** Replaces the stored dietary plans, and the diseases that they are for. */
export async function replaceDietaryPlans(plans: readonly DietaryPlan[]): Promise<void> {
  const now = Date.now()
  const rows = plans.map((plan) => toRow(plan, now))
  // Plans without a disease type add no category. Plans with the same type and name share a key,
  // so the Map keeps one entry for them.
  const uniqueDiseases = new Map(
    rows
      .filter(({ diseaseType }) => diseaseType)
      .map(({ diseaseType, diseaseName }) => [`${diseaseType} ${diseaseName}`, { diseaseType, diseaseName }]),
  )
  try {
    await initTable('tcm_dietary')
    await initTable('tcm_category')
    await runInTransaction(async (tx) => {
      await tx.delModel('tcm_dietary')
      await tx.addModel('tcm_dietary', rows)
      // Deletes only the diseases. Categories with a name come from the dietary platform, and its products belong to
      // them.
      await tx.delModel('tcm_category', `ifnull(cate_name, '') = ''`)
      // The ids count down: three diseases get -1, -2 and -3, which can't collide with positive
      // ids of the categories that stay.
      await tx.addModel(
        'tcm_category',
        [...uniqueDiseases.values()].map((disease, i) => ({ id: -i - 1, ...disease })),
      )
    })
  } catch (error) {
    console.error('膳食方案更新失败，继续使用原有方案', error)
  }
}
