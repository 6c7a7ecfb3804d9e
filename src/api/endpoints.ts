/**
 * What the server can be asked. Account and password digest of the login are added here: the server expects the
 * digest as `pwd` where records are sent and as `password` where they are fetched.
 */
import { getLoginInfo } from '@/config/cache'
import { type ApiReply, type RequestOptions, request } from './request'

type Fields = Readonly<Record<string, unknown>>
type Options = Pick<RequestOptions, 'silent' | 'tell' | 'accepts' | 'returnFullResponse' | 'timeout'>

export type ServerCall = <Data = unknown>(fields: Fields, options?: Options) => Promise<Data | undefined>

const post =
  (digestKey: 'pwd' | 'password') =>
  (url: string): ServerCall =>
  (fields, options) => {
    const { account, passwordMd5 } = getLoginInfo()
    const data = { account, [digestKey]: passwordMd5, ...fields }
    return request({ url, method: 'POST', data, ...options })
  }

/** For kinds of records that no other program asks for. */
export const upload = post('pwd')
const query = post('password')

const get =
  (url: string) =>
  <Data = unknown>(parameters: Fields): Promise<Data | undefined> =>
    request<Data>({ url, data: parameters })

export const uploadProfile = upload('/upload/checklst/uploadBaseInfo')
export const uploadGxyFollow = upload('/upload/follow/appUploadHyptensFollowUp')
export const uploadTnbFollow = upload('/upload/follow/appUploadDiabatesFollowUp')
export const uploadCommonFollowUp = upload('/upload/follow/appUploadCommonFollowUp')
export const uploadGxyFirsVis = upload('/upload/follow/appUploadHyptensFirsVis')
export const uploadTnbFirsVis = upload('/upload/follow/appUploadDiabatesFirsVis')
export const uploadCopdFollowUp = upload('/upload/follow/appUploadCopdFollowUp')
export const uploadCopdFollowUpActive = upload('/upload/follow/appUploadCopdFollowUpActive')
export const uploadCopdProfile = upload('/upload/copd/appUploadCopdProfile')
export const uploadCopdScreening = upload('/upload/copd/appUploadCopdQuestionnaire')
export const uploadHealthDataOnce = upload('/upload/pc/checklst/appUploadHealthDataOnce')
export const uploadChineseMedicineDataOnce = upload('/upload/pc/checklst/appUploadChineseMedicineDataOnce')
export const uploadHouseholds = upload('/upload/contract/appUploadFamform')
export const uploadAppUploadPerform = upload('/upload/contract/appUploadPerform')

const uploadOrders = upload('/upload/tcmset/uploadTcmSetFollowUp')
/** Answers the whole reply: the server's message tells what became of the orders. */
export const uploadTcmSetFollowUp = <Data = unknown>(fields: Fields): Promise<ApiReply<Data> | undefined> =>
  uploadOrders(fields, { returnFullResponse: true })

export const fetchBodyCheck = query('/tj/fetchBodyCheck')
export const getParamsList = query('/app/down/params/list')
export const pullSuifangData = query('/publichealth/suifang')

/** These take the resident's ID number alone and no credentials. */
export const downloadLastCheck = get('/download/check')
export const downloadLastTcm = get('/download/tcm')

/** The doctors' templates for the questionnaire on constitutions. Answers the whole reply: its message is all there is. */
export const requestMedicineTemplates = (method: 'GET' | 'POST', data?: readonly unknown[]) =>
  request<ApiReply>(
    {
      url: '/korvel-pc/config/data/sync_medicine_template',
      method,
      data,
      accepts: ({ code }) => code !== undefined,
      returnFullResponse: true,
    },
    'pcWebUrl',
  )

/** Urine tests and ECG records go to the client server, in a list of their own name. */
export const uploadHealthCheckAuxData =
  (list: string): ServerCall =>
  ({ pushDatas, ...fields }, options) => {
    const { account, passwordMd5: pwd } = getLoginInfo()
    const url = '/korvel-pc/upload/pc/checklst/appUploadHealtCheckAuxData'
    const data = { account, pwd, ...fields, pushDatas: { [list]: pushDatas } }
    const accepts = ({ code }: Partial<ApiReply>) => String(code) === '200'
    return request({ url, method: 'POST', data, accepts, ...options }, 'pcWebUrl')
  }
