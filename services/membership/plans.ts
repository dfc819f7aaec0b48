const gib = 1024 ** 3

export type QuotaKind = '5h' | 'week'

export interface Plan {
  /** The id of the plan's version on sale. */
  id: string
  name: string
  /** A higher rank covers the lower ones. */
  rank: number
  /** For one month. */
  priceFen: number
  storageBytes: number
  tokens: Record<QuotaKind, number>
}

export const plans = {
  lite: {
    id: '6c1f0a52d3b84e7f9a01c4e5b7d20001',
    name: 'Lite',
    rank: 1,
    priceFen: 3900,
    storageBytes: 50 * gib,
    tokens: { '5h': 2_000_000, week: 10_000_000 },
  },
  plus: {
    id: '6c1f0a52d3b84e7f9a01c4e5b7d20002',
    name: 'Plus',
    rank: 2,
    priceFen: 9900,
    storageBytes: 200 * gib,
    tokens: { '5h': 5_000_000, week: 25_000_000 },
  },
  pro: {
    id: '6c1f0a52d3b84e7f9a01c4e5b7d20003',
    name: 'Pro',
    rank: 3,
    priceFen: 19900,
    storageBytes: 1024 * gib,
    tokens: { '5h': 10_000_000, week: 50_000_000 },
  },
  ultra: {
    id: '6c1f0a52d3b84e7f9a01c4e5b7d20004',
    name: 'Ultra',
    rank: 4,
    priceFen: 49900,
    storageBytes: 4096 * gib,
    tokens: { '5h': 40_000_000, week: 200_000_000 },
  },
} satisfies Record<string, Plan>

export type Tier = keyof typeof plans

/** What an account without a membership may keep in its drive. */
export const freeStorageBytes = 1 * gib

export function isTier(name: string): name is Tier {
  return Object.hasOwn(plans, name)
}

export function findTierByPlanId(planId: string): Tier | undefined {
  return Object.keys(plans)
    .filter(isTier)
    .find(tier => plans[tier].id === planId)
}
