/** JSON in which the server's identifiers, which have 19 digits, are bare numbers. Here they are texts. */
import { isSafeNumber, parse } from 'lossless-json'

const IDENTIFIER = /([iI]d":)"([1-9]\d{18})"/g

export const toJson = (value: unknown): string => JSON.stringify(value).replace(IDENTIFIER, '$1$2')

/** Numbers that JavaScript can't hold become texts. */
export const fromJson = (text: string): unknown =>
  parse(text, undefined, (number) => (isSafeNumber(number) ? Number(number) : number))
