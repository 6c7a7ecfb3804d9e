import { createOptions } from './option'

/** Options for the synchronisation and for downloading check-ups. */
export const downloadOptions = {
  /** Kinds of data to download. */
  tbTypeList: createOptions(
    '1 系统数据',
    '2 个人档案',
    '3 家庭档案',
    '4 随访数据',
    '5 个人签约',
    '6 一般人群随访',
  ),
  /** Sources of downloaded check-ups. Empty until the server's list is downloaded. */
  ip: createOptions(),
}

/** Sources for the synchronisation: the server or another client. Only these options have numbers as codes. */
export const tongbList = [
  { value: 0, text: '从服务器同步' },
  { value: 1, text: '从客户端同步' },
]
