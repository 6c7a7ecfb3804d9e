/*
 * Turns an ID number into the address of the contract page, by way of the resident's archive, and
 * returns an error text if there is no archive or a step fails.
 */
import { getContractPageQuery } from '@/contracts/next-contract'
import type { DetailResolver } from '@/navigation/detail-resolver'
import { findArchive } from '@/records/archive'
import { recordKinds } from '@/records/kinds'

export const personSignRoute: DetailResolver = async ({ certNum }) => {
  try {
    const archive = await findArchive(certNum)
    if (!archive) return { error: '无个人档案，请先建个人档案' }
    // The `await` keeps a failed query inside the `try`, so it ends in the error text below.
    return { url: recordKinds.contract.page, params: await getContractPageQuery(archive) }
  } catch (error) {
    console.error('查询个人签约失败', error)
    return { error: '跳转出错了' }
  }
}
