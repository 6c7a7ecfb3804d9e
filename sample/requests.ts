/** What the servers do with a device's request. Both hold the same records. */

import { isLoginAllowed } from './data/staff'
import { downloads } from './downloads'
import { toJson } from './exact-json'
import type { SampleRecords } from './records'
import { RequestError } from './refusal'
import { residentQueries } from './resident-queries'
import { type RefuseRecord, receiveUpload } from './uploads'
import { type JsonRecord, toRecord } from './values'

export interface ApiRequest {
  /** "korvel-sys" is the system server, "korvel-pc" the client server, from which devices only fetch. */
  root: string
  method: string
  /** Without the context root. */
  path: string
  /** A GET request's parameters. */
  body: JsonRecord
}

const UPLOAD = 'upload/'
const EXAMS = 'upload/pc/checklst/appUploadHealtCheckAuxData'
const ON_BOTH = 'app/down/'
/** Where the client server keeps the doctors' templates for the questionnaire on constitutions. */
const TEMPLATES = 'config/data/sync_medicine_template'
/** These are asked without an account. */
const OPEN = ['download/check', 'download/tcm']

export function answerRequest(
  { root, method, path, body }: ApiRequest,
  records: SampleRecords,
  refuse: RefuseRecord,
): unknown {
  if (root === 'korvel-pc' && path === TEMPLATES) {
    if (method === 'POST') records.templates = toJson(Object.values(body))
    return records.templates
  }
  if (root !== 'korvel-sys' && !path.startsWith(ON_BOTH) && path !== EXAMS)
    throw new RequestError(404, `${root} 没有这个接口`)
  const open = OPEN.includes(path)
  const upload = path.startsWith(UPLOAD)
  if (method !== (open ? 'GET' : 'POST')) throw new RequestError(405, `不支持 ${method} 请求`)
  if (!open && !isLoginAllowed(body.account, upload ? body.pwd : body.password)) {
    throw new RequestError(401, '用户名或密码错误')
  }
  const exams = path === EXAMS ? toRecord(body.pushDatas) : {}
  const examPath = Object.keys(exams).map((list) => `pc/checklst/${list}`)[0]
  const data = upload
    ? receiveUpload(examPath ?? path.slice(UPLOAD.length), { ...body, ...exams }, records, refuse)
    : (downloads[path] ?? residentQueries[path])?.(body, records)
  if (data === undefined) throw new RequestError(404, '接口不存在')
  return data
}
