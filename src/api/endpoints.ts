/**
 * The server's endpoints. Each call sends the account and the password digest of the login. The server expects the
 * digest as `pwd` in uploads and as `password` in queries.
 */
import { getLoginInfo } from '@/config/cache'
import { type ApiReply, type RequestOptions, request } from './request'

type RequestFields = Readonly<Record<string, unknown>>
type CallOptions = Pick<RequestOptions, 'silent' | 'tell' | 'accepts' | 'returnFullResponse' | 'timeout'>

export type ServerCall = <Data = unknown>(
  fields: RequestFields,
  options?: CallOptions,
) => Promise<Data | undefined>

const createPostCall =
  (digestKey: 'pwd' | 'password') =>
  (url: string): ServerCall =>
  (fields, options) => {
    const { account, passwordMd5 } = getLoginInfo()
    const data = { account, [digestKey]: passwordMd5, ...fields }
    return request({ url, method: 'POST', data, ...options })
  }

export const createUploadCall = createPostCall('pwd')
const createQueryCall = createPostCall('password')

const createGetCall =
  (url: string) =>
  <Data = unknown>(parameters: RequestFields): Promise<Data | undefined> =>
    request<Data>({ url, data: parameters })

export const uploadProfile = createUploadCall('/upload/checklst/uploadBaseInfo')
export const uploadGxyFollow = createUploadCall('/upload/follow/appUploadHyptensFollowUp')
export const uploadTnbFollow = createUploadCall('/upload/follow/appUploadDiabatesFollowUp')
export const uploadCommonFollowUp = createUploadCall('/upload/follow/appUploadCommonFollowUp')
export const uploadGxyFirsVis = createUploadCall('/upload/follow/appUploadHyptensFirsVis')
export const uploadTnbFirsVis = createUploadCall('/upload/follow/appUploadDiabatesFirsVis')
export const uploadCopdFollowUp = createUploadCall('/upload/follow/appUploadCopdFollowUp')
export const uploadCopdFollowUpActive = createUploadCall('/upload/follow/appUploadCopdFollowUpActive')
export const uploadCopdProfile = createUploadCall('/upload/copd/appUploadCopdProfile')
export const uploadCopdScreening = createUploadCall('/upload/copd/appUploadCopdQuestionnaire')
export const uploadHealthDataOnce = createUploadCall('/upload/pc/checklst/appUploadHealthDataOnce')
export const uploadChineseMedicineDataOnce = createUploadCall(
  '/upload/pc/checklst/appUploadChineseMedicineDataOnce',
)
export const uploadHouseholds = createUploadCall('/upload/contract/appUploadFamform')
export const uploadAppUploadPerform = createUploadCall('/upload/contract/appUploadPerform')

const uploadDietaryOrders = createUploadCall('/upload/tcmset/uploadTcmSetFollowUp')
/** Returns the whole reply, because the server's message says what became of the orders. */
export const uploadTcmSetFollowUp = <Data = unknown>(
  fields: RequestFields,
): Promise<ApiReply<Data> | undefined> => uploadDietaryOrders(fields, { returnFullResponse: true })

export const fetchBodyCheck = createQueryCall('/tj/fetchBodyCheck')
export const getParamsList = createQueryCall('/app/down/params/list')
export const pullSuifangData = createQueryCall('/publichealth/suifang')

/** Sends only the resident's ID number, without credentials. */
export const downloadLastCheck = createGetCall('/download/check')
export const downloadLastTcm = createGetCall('/download/tcm')

/**
 * Downloads or uploads the doctors' templates for constitution records. Returns the whole reply, because its message is
 * shown to the doctor.
 */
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

/**
 * Returns a function that uploads urine tests or ECG records to the client server, which expects each kind in a list of
 * its own.
 */
export const createExamUploadCall =
  (listName: string): ServerCall =>
  ({ pushDatas, ...fields }, options) => {
    const { account, passwordMd5: pwd } = getLoginInfo()
    const url = '/korvel-pc/upload/pc/checklst/appUploadHealtCheckAuxData'
    const data = { account, pwd, ...fields, pushDatas: { [listName]: pushDatas } }
    const accepts = ({ code }: Partial<ApiReply>) => String(code) === '200'
    return request({ url, method: 'POST', data, accepts, ...options }, 'pcWebUrl')
  }
