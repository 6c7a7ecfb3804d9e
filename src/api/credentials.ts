/** Passwords are stored and sent only as their digest. */
import { md5, sha1 } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'

export interface Credentials {
  account: string
  /** As typed. Empty if the doctor logs in with the stored digest. */
  password: string
  /** The stored digest, used if no password was typed. */
  passwordMd5: string
}

const toMd5 = (text: string) => bytesToHex(md5(utf8ToBytes(text)))

export const getPasswordDigest = ({ password, passwordMd5 }: Credentials): string =>
  password ? toMd5(password) : passwordMd5

/** The server's user list contains the SHA-1 hash of the password digest. */
export const hashForUserList = (digest: string): string => bytesToHex(sha1(utf8ToBytes(digest)))

/**
 * Adds a hint for doctors who have changed their password: the device learns the new one only when the user list is
 * downloaded again.
 */
export const withPasswordHint = (refusalMessage: string): string =>
  refusalMessage.includes('密码错误')
    ? `${refusalMessage}\n如果改过密码，请在登录页同步“系统数据”，再用新密码登录`
    : refusalMessage

/** Replaces the plain password that earlier versions stored in a login with its digest. */
export function replacePasswordWithDigest<T extends object>(login: T): Omit<T, 'password'> {
  if (!('password' in login)) return login
  const { password, ...rest } = login
  return {
    ...rest,
    ...(password && !('passwordMd5' in rest) ? { passwordMd5: toMd5(String(password)) } : {}),
  }
}
