import * as v from 'valibot'

const text = v.nullish(v.string())
const figure = v.nullish(v.number())
const flag = v.nullish(v.boolean(), false)
const period = { starts_at: text, ends_at: text, activation: text }

const reward = v.union([
  v.object({ type: v.literal('points'), points: v.number(), balance_after: figure, ...period }),
  v.object({
    type: v.literal('refresh_card'),
    card_kind: text,
    quantity: v.number(),
    expires_at: text,
    valid_days: figure,
    ...period,
  }),
  // Whatever else has months is a membership.
  v.pipe(
    v.object({ plan_name: text, label: text, months: v.number(), ...period }),
    v.transform(membership => ({ ...membership, type: 'membership' as const })),
  ),
])

const item = v.object({
  id: v.string(),
  name: v.string(),
  reward: v.nullish(reward),
  months: figure,
  price: v.number(),
  remaining: v.number(),
  per_user_limit: figure,
  catalog: text,
})

export const referralSchema = v.object({
  eligible: flag,
  code: text,
  program: v.nullish(v.object({ completion_days: v.number() })),
})

export const pointsAccountSchema = v.object({
  user_id: v.union([v.string(), v.number()]),
  balance: v.number(),
  pending_points: v.nullish(v.number(), 0),
  review_points: v.nullish(v.number(), 0),
  rule: v.nullish(
    v.object({
      inviter_points: v.number(),
      invitee_points: v.nullish(v.number(), 0),
      daily_limit: v.number(),
      total_limit: v.number(),
    }),
  ),
  eligible: flag,
  redemptions_enabled: flag,
  items: v.nullish(v.array(item), []),
})

export const rewardsAccountSchema = v.object({ codes_enabled: flag, items: v.nullish(v.array(item), []) })

const historyRecord = v.object({
  id: v.union([v.string(), v.number()]),
  name: text,
  reason: text,
  role: text,
  amount: figure,
  created_at: text,
  status: text,
  points: figure,
  reward: v.nullish(reward),
  price: figure,
  ...period,
})

export const historyPageSchema = v.object({ items: v.array(historyRecord), total: v.number() })

export const redemptionPreviewSchema = v.object({
  item_id: v.string(),
  name: v.string(),
  price: v.number(),
  balance_after: v.number(),
  preview_token: v.string(),
  reward: v.nullish(reward),
  ...period,
})

export const redemptionReceiptSchema = v.object({
  name: v.string(),
  reward: v.nullish(reward),
  plan_name: text,
  ...period,
})
export const claimReceiptSchema = v.object({ reward })

export const codePreviewSchema = v.object({
  name: text,
  reward: v.nullish(reward),
  preview_token: text,
  already_claimed: flag,
  receipt: v.nullish(claimReceiptSchema),
})

export type Reward = v.InferOutput<typeof reward>
export type RedemptionItem = v.InferOutput<typeof item>
export type Referral = v.InferOutput<typeof referralSchema>
export type PointsAccount = v.InferOutput<typeof pointsAccountSchema>
export type RewardsAccount = v.InferOutput<typeof rewardsAccountSchema>
export type HistoryRecord = v.InferOutput<typeof historyRecord>
export type RedemptionPreview = v.InferOutput<typeof redemptionPreviewSchema> & { catalog?: 'rewards' }
export type RedemptionReceipt = v.InferOutput<typeof redemptionReceiptSchema>
export type CodePreview = v.InferOutput<typeof codePreviewSchema>
export type ClaimReceipt = v.InferOutput<typeof claimReceiptSchema>

export function rewardsCatalogPath({ catalog }: { catalog?: string | null }): string {
  return catalog === 'rewards' ? '/v1/activity-rewards' : '/v1/activity-points'
}
