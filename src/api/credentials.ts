/** The password lives only while it is typed. What is kept and sent is its digest. */
import { md5, sha1 } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'

export interface Credentials {
  account: string
  /** What stands in the password field. */
  password: string
  /** The digest that is remembered for the account; a typed password counts before it. */
  passwordMd5: string
}

const toMd5 = (text: string) => bytesToHex(md5(utf8ToBytes(text)))

export const getPasswordDigest = ({ password, passwordMd5 }: Credentials): string =>
  password ? toMd5(password) : passwordMd5

/** The server’s user list has the digest only as a digest of its own. */
export const hashForUserList = (digest: string): string => bytesToHex(sha1(utf8ToBytes(digest)))

/**
 * The device knows a new password only from the server's user list, and uploads with the old one until the next login.
 * The server's words don't tell the doctor what to do about that.
 */
export const withPasswordHint = (refusal: string): string =>
  refusal.includes('密码错误')
    ? `${refusal}\n如果改过密码，请在登录页同步“系统数据”，再用新密码登录`
    : refusal

/** A record that an earlier version stored with the password itself, with its digest instead. */
export function replacePasswordWithDigest<T extends object>(stored: T): Omit<T, 'password'> {
  if (!('password' in stored)) return stored
  const { password, ...rest } = stored
  return {
    ...rest,
    ...(password && !('passwordMd5' in rest) ? { passwordMd5: toMd5(String(password)) } : {}),
  }
}
