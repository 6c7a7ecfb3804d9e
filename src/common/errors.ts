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

const UNKNOWN = '未知错误'

interface Failure {
  errMsg?: unknown
  message?: unknown
  msg?: unknown
  statusCode?: unknown
}

const asFailure = (error: unknown): Failure => (typeof error === 'object' && error !== null ? error : {})

function toJson(value: unknown): string {
  try {
    return JSON.stringify(value) ?? ''
  } catch {
    return ''
  }
}

/** What an error says of itself, for logs and for messages that add words of their own. */
export function errorText(error: unknown): string {
  if (typeof error === 'string') return error
  const { message, errMsg } = asFailure(error)
  return String(message || errMsg || (error instanceof Error ? error : toJson(error)) || error)
}

const withStatus = (status: number) => `${HTTP_STATUS_TEXT[status]}（HTTP ${status}）`

const NO_CONNECTION = /request:fail|network error|timeout/

/** There was no reply: whatever is tried next will fail, too. */
export const isNetworkError = (error: unknown): boolean =>
  /request:fail|network error|timeout|connect failed|network unavailable/i.test(errorText(error))

/** The first match speaks. An ID number or an amount may contain 500, so that counts only as a whole number. */
const MESSAGES: readonly (readonly [RegExp, string])[] = [
  [NO_CONNECTION, '网络请求失败，请检查网络连接后重试'],
  [/404 not found/, withStatus(404)],
  [/internal server error|(?<!\d|\d[.,])500(?!\d|[.,]\d)/, withStatus(500)],
  [/login failed/, '登录平台失败，请稍后再试；仍然失败时请核对设置中的平台地址和密钥'],
  [/baseurl is not set/, 'Base URL未设置，请先进行数据同步'],
  [/connect failed/, '连接失败，请检查网络后重试'],
  [/database or disk is full|full disk|exceed.*quota/, '设备存储空间已满，请清理后重试'],
]

/** A failed request in words that a doctor understands. */
export function translateError(error: unknown): string {
  const { errMsg, message, msg, statusCode } = asFailure(error)
  const text = typeof error === 'string' ? error : String(errMsg || message || msg || toJson(error))
  const lowerCase = text.toLowerCase()
  const status = Number(statusCode)
  if (status) {
    const statusText = HTTP_STATUS_TEXT[status] ?? `服务器异常（状态码 ${status}）`
    return NO_CONNECTION.test(lowerCase)
      ? `网络请求失败，请检查网络连接（服务器状态：${status} ${statusText}）`
      : `${statusText}（HTTP ${status}）`
  }
  return MESSAGES.find(([pattern]) => pattern.test(lowerCase))?.[1] ?? (text || UNKNOWN)
}
