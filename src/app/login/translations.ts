/** Texts in the language of the device. All other texts are only Chinese. */
const textsByLocale = {
  'zh-Hans': {
    'login.field.username': '账号',
    'login.field.password': '密码',
    'login.button.login': '登录',
    'common.empty': '没有更多数据',
  },
  'zh-Hant': {
    'login.field.username': '賬號',
    'login.field.password': '密碼',
    'login.button.login': '登錄',
    'common.empty': '沒有更多數據',
  },
  en: {
    'login.field.username': 'Account',
    'login.field.password': 'Password',
    'login.button.login': 'Log In',
    'common.empty': 'No more data',
  },
} as const

type Locale = keyof typeof textsByLocale

/**
 * Examples: "zh-TW" and "zh-Hant-HK" give zh-Hant, "en-US" gives en. "zh-CN", "fr" and an empty
 * text fall through to zh-Hans.
 */
function getLocale(language: string): Locale {
  if (/^zh\b.*\b(hant|tw|hk|mo)\b/i.test(language)) return 'zh-Hant'
  return /^en\b/i.test(language) ? 'en' : 'zh-Hans'
}

/**
 * Read once, when the module loads, so a later change of the language has no effect until the next
 * start.
 */
const locale = getLocale(globalThis.navigator?.language ?? '')

export function t(key: keyof (typeof textsByLocale)['zh-Hans']): string {
  return textsByLocale[locale][key]
}
