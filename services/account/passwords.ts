import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto'

export const USUAL_PASSWORD_COST = 2 ** 14

const SALT_BYTES = 16
const HASH_BYTES = 32

// Synchronous on purpose: trying a password and counting the attempt are one step, so parallel guesses gain nothing.
export function hashPassword(password: string, cost: number): string {
  const salt = randomBytes(SALT_BYTES).toString('hex')
  return [cost, salt, scryptSync(password, salt, HASH_BYTES, { cost }).toString('hex')].join(':')
}

export function isPassword(password: string, stored: string): boolean {
  const [cost, salt = '', hash = ''] = stored.split(':')
  return timingSafeEqual(scryptSync(password, salt, HASH_BYTES, { cost: Number(cost) }), Buffer.from(hash, 'hex'))
}
