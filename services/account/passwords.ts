import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto'

export const usualPasswordCost = 2 ** 14

const saltBytes = 16
const hashBytes = 32

// Synchronous on purpose: trying a password and counting the attempt are one step, so parallel guesses gain nothing.
export function hashPassword(password: string, cost: number): string {
  const salt = randomBytes(saltBytes).toString('hex')
  return [cost, salt, scryptSync(password, salt, hashBytes, { cost }).toString('hex')].join(':')
}

export function isPassword(password: string, stored: string): boolean {
  const [cost, salt = '', hash = ''] = stored.split(':')
  return timingSafeEqual(scryptSync(password, salt, hashBytes, { cost: Number(cost) }), Buffer.from(hash, 'hex'))
}
