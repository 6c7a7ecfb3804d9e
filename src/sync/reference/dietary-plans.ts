import { safeParse } from '@/common/text'
import { initTable } from '@/database/connection'
import { runInTransaction } from '@/database/write-queue'

type Plan = Record<string, unknown>

function toRow(plan: Plan, now: number) {
  const details = safeParse<Plan>(plan.data)
  const detail = (name: string) => details[name] || ''
  return {
    itemId: plan.id,
    data: JSON.stringify(plan),
    diseaseType: details.diseaseType || plan.diseaseType || '',
    diseaseName: details.diseaseName || plan.diseaseName || '',
    symptom: detail('symptom'),
    subSymptom: detail('subSymptom'),
    content: detail('content'),
    dose: detail('dose'),
    times: detail('times'),
    memo: details.memo || plan.remark || '',
    createTime: now,
    updateTime: now,
  }
}

/** Puts the dietary plans and the diseases that they are for in the place of the stored ones. */
export async function replaceDietaryPlans(plans: readonly Plan[]): Promise<void> {
  const now = Date.now()
  const rows = plans.map((plan) => toRow(plan, now))
  const diseases = new Map(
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
      // The platform's own categories stay: its products belong to them.
      await tx.delModel('tcm_category', `ifnull(cate_name, '') = ''`)
      await tx.addModel(
        'tcm_category',
        [...diseases.values()].map((disease, i) => ({ id: -i - 1, ...disease })),
      )
    })
  } catch (error) {
    console.error('膳食方案更新失败，继续使用原有方案', error)
  }
}
