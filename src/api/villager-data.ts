/**
 * Encrypts a resident's personal data in an order. The dietary platform calls residents villagers. The key is part of
 * the token that the request is sent with.
 */
import { cbc } from '@noble/ciphers/aes.js'
import { isBlank } from '@/common/values'

/**
 * Counted in characters of the token. They become 32 bytes, the key size of AES-256, only if these
 * characters are ASCII.
 */
const KEY_LENGTH = 32
const IV_LENGTH = 16

const toBase64 = (bytes: Uint8Array) => btoa(String.fromCharCode(...bytes))
const fromBase64 = (encoded: string) => Uint8Array.from(atob(encoded), (character) => character.charCodeAt(0))

export interface Villager {
  userInfo: { phone: string; real_name: string; card_id: string; doctor_id: number }
  addressInfo: {
    detail: string
    address: { province: string; city: string; district: string; street: string; city_id: number }
    longitude: string
    latitude: string
  }
}

export function createVillagerDataCrypto(token: string) {
  // Takes the end of the token and pads a shorter one with zeros on the left: "abc" becomes 29
  // zeros followed by "abc".
  const key = token.slice(-KEY_LENGTH).padStart(KEY_LENGTH, '0')
  // The IV is the first half of the key, so whoever decrypts needs nothing but the token.
  const [keyBytes, iv] = [key, key.slice(0, IV_LENGTH)].map((part) => new TextEncoder().encode(part))
  // Each call needs a new cipher, because the library refuses to encrypt twice with the same
  // cipher object.
  const createCipher = () => cbc(keyBytes!, iv!)

  // Blank values stay as they are instead of becoming encrypted empty text. Others are encrypted
  // as text, so a number comes back from `decryptField` as a string.
  const encryptField = <Value>(value: Value): Value | string =>
    isBlank(value) ? value : toBase64(createCipher().encrypt(new TextEncoder().encode(String(value))))
  const decryptField = (encrypted: string): string =>
    isBlank(encrypted) ? encrypted : new TextDecoder().decode(createCipher().decrypt(fromBase64(encrypted)))

  return {
    encryptField,
    decryptField,
    // Returns copies and leaves the given residents unchanged. The province, city, district,
    // coordinates and numeric IDs stay readable.
    encryptVillagerList: (villagers: readonly Villager[]): Villager[] =>
      villagers.map(({ userInfo, addressInfo }) => ({
        userInfo: {
          ...userInfo,
          phone: encryptField(userInfo.phone),
          real_name: encryptField(userInfo.real_name),
          card_id: encryptField(userInfo.card_id),
        },
        addressInfo: {
          ...addressInfo,
          detail: encryptField(addressInfo.detail),
          address: { ...addressInfo.address, street: encryptField(addressInfo.address.street) },
        },
      })),
  }
}
