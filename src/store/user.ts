import { defineStore } from 'pinia'
import { ref } from 'vue'
import { platform } from '@/platform'

const TOKEN_KEY = 'userToken'
const TOKEN_EXPIRY_KEY = 'userTokenExpired'

/** The login token. The doctor counts as logged in until it expires. */
export const useUserStore = defineStore('user', () => {
  const token = ref(String(platform.storage.get(TOKEN_KEY) ?? ''))
  const tokenExpired = ref(Number(platform.storage.get(TOKEN_EXPIRY_KEY)) || 0)
  return {
    token,
    tokenExpired,
    /** A function instead of a computed value, because the result changes with time alone. */
    isTokenValid: () => token.value !== '' && tokenExpired.value > Date.now(),
    setToken(login: { token: string; tokenExpired: number }) {
      token.value = login.token
      tokenExpired.value = login.tokenExpired
      platform.storage.set(TOKEN_KEY, login.token)
      platform.storage.set(TOKEN_EXPIRY_KEY, login.tokenExpired)
    },
    removeToken() {
      token.value = ''
      tokenExpired.value = 0
      platform.storage.remove(TOKEN_KEY)
      platform.storage.remove(TOKEN_EXPIRY_KEY)
    },
  }
})
