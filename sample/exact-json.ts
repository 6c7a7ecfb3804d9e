/**
 * Converts JSON with the server's 19-digit identifiers, which are numbers there. JavaScript can't represent them
 * exactly, so they are strings here.
 */
import { isSafeNumber, parse } from 'lossless-json'

const SERVER_ID_PATTERN = /([iI]d":)"([1-9]\d{18})"/g

export const toJson = (value: unknown): string => JSON.stringify(value).replace(SERVER_ID_PATTERN, '$1$2')

/** Parses numbers that JavaScript can't represent exactly as strings. */
export const fromJson = (text: string): unknown =>
  parse(text, undefined, (number) => (isSafeNumber(number) ? Number(number) : number))
