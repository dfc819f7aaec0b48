import { randomInt } from 'node:crypto'

/** Without 0, 1, I and O, which are easily mistaken for each other. */
const alphabet = '23456789ABCDEFGHJKLMNPQRSTUVWXYZ'

export function drawSymbols(count: number): string {
  return Array.from({ length: count }, () => alphabet[randomInt(alphabet.length)]).join('')
}
