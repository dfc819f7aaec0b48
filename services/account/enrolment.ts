import type { Avatars } from '../avatars/avatars.ts'
import { randomCompanionId } from '../avatars/companions.ts'
import type { Memberships } from '../membership/memberships.ts'
import type { Tier } from '../membership/plans.ts'
import type { Account, Accounts } from './accounts.ts'

export interface NewAccount {
  phone: string
  password: string
  nickname?: string
  /** A built-in avatar; a random one unless given, none for `null`. */
  avatarId?: string | null
  /** The lowest tier unless given, so that a new account can use the model; no membership for `null`. */
  tier?: Tier | null
}

export interface EnrolmentDependencies {
  accounts: Accounts
  avatars: Avatars
  memberships: Memberships
}

export function enrol(
  { accounts, avatars, memberships }: EnrolmentDependencies,
  { phone, password, nickname = `研究者${phone.slice(-4)}`, avatarId = randomCompanionId(), tier = 'lite' }: NewAccount,
): Account {
  const account = accounts.create({ phone, password, nickname })
  if (avatarId) avatars.choose(account.id, avatarId)
  memberships.setTier(account.id, tier)
  return account
}
