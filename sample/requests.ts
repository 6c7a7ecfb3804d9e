/** Handles the requests to the system server and the client server. Both use the same records. */

import { isLoginAllowed } from './data/staff'
import { downloadHandlers } from './downloads'
import { toJson } from './exact-json'
import type { SampleRecords } from './records'
import { RequestError } from './request-error'
import { residentQueryHandlers } from './resident-queries'
import { type GetRefusalMessage, receiveUpload } from './uploads'
import { type JsonRecord, toRecord } from './values'

export interface ApiRequest {
  /** "korvel-sys" is the system server, "korvel-pc" the client server. */
  root: string
  method: string
  /** The path after the root. */
  path: string
  /** The query parameters of a GET request, or the body of any other. */
  body: JsonRecord
}

const UPLOAD_PREFIX = 'upload/'
const EXAM_UPLOAD_PATH = 'upload/pc/checklst/appUploadHealtCheckAuxData'
/** The system server and the client server both answer paths that begin with this. */
const DOWNLOAD_PREFIX = 'app/down/'
/** The client server stores the doctors' templates for the constitution questionnaire here. */
const TEMPLATES_PATH = 'config/data/sync_medicine_template'
/** Paths that need no login. */
const PUBLIC_PATHS = ['download/check', 'download/tcm']

export function answerRequest(
  { root, method, path, body }: ApiRequest,
  records: SampleRecords,
  getRefusalMessage: GetRefusalMessage,
): unknown {
  if (root === 'korvel-pc' && path === TEMPLATES_PATH) {
    if (method === 'POST') records.templates = toJson(Object.values(body))
    return records.templates
  }
  if (root !== 'korvel-sys' && !path.startsWith(DOWNLOAD_PREFIX) && path !== EXAM_UPLOAD_PATH)
    throw new RequestError(404, `${root} 没有这个接口`)
  const isPublic = PUBLIC_PATHS.includes(path)
  const isUpload = path.startsWith(UPLOAD_PREFIX)
  if (method !== (isPublic ? 'GET' : 'POST')) throw new RequestError(405, `不支持 ${method} 请求`)
  if (!isPublic && !isLoginAllowed(body.account, isUpload ? body.pwd : body.password)) {
    throw new RequestError(401, '用户名或密码错误')
  }
  const exams = path === EXAM_UPLOAD_PATH ? toRecord(body.pushDatas) : {}
  const examPath = Object.keys(exams).map((list) => `pc/checklst/${list}`)[0]
  const data = isUpload
    ? receiveUpload(
        examPath ?? path.slice(UPLOAD_PREFIX.length),
        { ...body, ...exams },
        records,
        getRefusalMessage,
      )
    : (downloadHandlers[path] ?? residentQueryHandlers[path])?.(body, records)
  if (data === undefined) throw new RequestError(404, '接口不存在')
  return data
}
