import { createOptions } from './option'

/** What the synchronisation and the pull of check-ups let the doctor choose. */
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
  /** Where the pulled check-ups come from. The server sends the choices; without them there are none. */
  ip: createOptions(),
}

/** The server to download from. The only list whose codes are numbers. */
export const tongbList = [
  { value: 0, text: '从服务器同步' },
  { value: 1, text: '从客户端同步' },
]
