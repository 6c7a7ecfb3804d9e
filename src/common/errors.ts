export const HTTP_STATUS_TEXT: Readonly<Record<number, string>> = {
  400: '请求参数错误',
  401: '未授权或登录已过期，请重新登录',
  403: '没有访问权限',
  404: '请求的资源不存在',
  405: '请求方式不被允许',
  408: '请求超时',
  413: '上传内容过大',
  429: '请求过于频繁，请稍后再试',
  500: '服务器内部错误',
  502: '网关错误',
  503: '服务器繁忙，请稍后再试',
  504: '网关响应超时',
}

const UNKNOWN_ERROR_MESSAGE = '未知错误'

interface ErrorDetails {
  errMsg?: unknown
  message?: unknown
  msg?: unknown
  statusCode?: unknown
}

const toErrorDetails = (error: unknown): ErrorDetails =>
  typeof error === 'object' && error !== null ? error : {}

function toJson(value: unknown): string {
  try {
    return JSON.stringify(value) ?? ''
  } catch {
    return ''
  }
}

/** Returns the original message of an error, for logs and for messages that add an explanation. */
export function errorText(error: unknown): string {
  if (typeof error === 'string') return error
  const { message, errMsg } = toErrorDetails(error)
  return String(message || errMsg || (error instanceof Error ? error : toJson(error)) || error)
}

const getStatusMessage = (status: number) => `${HTTP_STATUS_TEXT[status]}（HTTP ${status}）`

const NETWORK_ERROR_PATTERN = /request:fail|network error|timeout/

/** Whether no reply came. Further requests would probably fail, too. */
export const isNetworkError = (error: unknown): boolean =>
  /request:fail|network error|timeout|connect failed|network unavailable/i.test(errorText(error))

/** The first matching pattern applies. 500 must stand alone, because ID numbers and amounts can contain it. */
const ERROR_TRANSLATIONS: readonly (readonly [RegExp, string])[] = [
  [NETWORK_ERROR_PATTERN, '网络请求失败，请检查网络连接后重试'],
  [/404 not found/, getStatusMessage(404)],
  [/internal server error|(?<!\d|\d[.,])500(?!\d|[.,]\d)/, getStatusMessage(500)],
  [/login failed/, '登录平台失败，请稍后再试；仍然失败时请核对设置中的平台地址和密钥'],
  [/baseurl is not set/, 'Base URL未设置，请先进行数据同步'],
  [/connect failed/, '连接失败，请检查网络后重试'],
  [/database or disk is full|full disk|exceed.*quota/, '设备存储空间已满，请清理后重试'],
]

/** Translates an error for the doctor. Unknown errors keep their own text. */
export function translateError(error: unknown): string {
  const { errMsg, message, msg, statusCode } = toErrorDetails(error)
  const text = typeof error === 'string' ? error : String(errMsg || message || msg || toJson(error))
  const lowerCaseText = text.toLowerCase()
  const status = Number(statusCode)
  if (status) {
    const statusText = HTTP_STATUS_TEXT[status] ?? `服务器异常（状态码 ${status}）`
    return NETWORK_ERROR_PATTERN.test(lowerCaseText)
      ? `网络请求失败，请检查网络连接（服务器状态：${status} ${statusText}）`
      : `${statusText}（HTTP ${status}）`
  }
  return (
    ERROR_TRANSLATIONS.find(([pattern]) => pattern.test(lowerCaseText))?.[1] ??
    (text || UNKNOWN_ERROR_MESSAGE)
  )
}
