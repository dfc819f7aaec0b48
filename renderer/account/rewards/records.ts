/*
 * Describes the answers of the rewards services as valibot schemas and derives the types for the
 * stores and views from them. Small shared pieces for optional text, figures, flags and periods
 * keep the treatment of null and missing fields uniform. The reward union is built into items,
 * previews, receipts and history records, so a change to it reaches all of them.
 * rewardsCatalogPath tells which of the two services an item belongs to.
 */
import * as v from 'valibot'
import { finiteNumber } from '../service-answer.ts'

const text = v.nullish(v.string())
const figure = v.nullish(finiteNumber)
/**
 * Null and missing both become false, so a permission that the service doesn't mention isn't
 * granted.
 */
const flag = v.nullish(v.boolean(), false)
/**
 * Spread into each object that can have a validity period. The times stay plain strings, whose
 * format isn't checked here.
 */
const period = { starts_at: text, ends_at: text, activation: text }

/**
 * An empty token passes here; the redemption preview adds its own check against that.
 */
export const previewToken = v.pipe(v.string(), v.maxLength(5000))

/**
 * The first matching option wins, so the order matters. The last one accepts any record and would
 * swallow the others if it came earlier. For example, an unfamiliar type with months 3 becomes a
 * membership of 3 months, and the same without months becomes undefined.
 */
const reward = v.union([
  v.object({ type: v.literal('points'), points: finiteNumber, balance_after: figure, ...period }),
  v.object({
    type: v.literal('refresh_card'),
    card_kind: text,
    quantity: finiteNumber,
    expires_at: text,
    valid_days: figure,
    ...period,
  }),
  // Whatever else has months is a membership.
  v.pipe(
    v.object({ plan_name: text, label: text, months: finiteNumber, ...period }),
    v.transform(membership => ({ ...membership, type: 'membership' as const })),
  ),
  // One that this version can't describe is left out. It mustn't keep a confirmed operation pending, or hide the rest.
  v.pipe(
    v.record(v.string(), v.unknown()),
    v.transform(() => undefined),
  ),
])

/**
 * An item without a numeric price or stock fails the validation of the whole account, whereas an
 * unfamiliar reward merely becomes undefined.
 */
const item = v.object({
  id: v.string(),
  name: v.string(),
  reward: v.nullish(reward),
  months: figure,
  price: finiteNumber,
  remaining: finiteNumber,
  per_user_limit: figure,
  catalog: text,
})

export const referralSchema = v.object({
  eligible: flag,
  code: text,
  program: v.nullish(v.object({ completion_days: finiteNumber })),
})

/**
 * No rule means that no points campaign is open. The optional amounts default to 0, so that views
 * can compare and print them without a null check.
 */
export const pointsAccountSchema = v.object({
  user_id: v.union([v.string(), finiteNumber]),
  balance: finiteNumber,
  pending_points: v.nullish(finiteNumber, 0),
  review_points: v.nullish(finiteNumber, 0),
  rule: v.nullish(
    v.object({
      inviter_points: finiteNumber,
      invitee_points: v.nullish(finiteNumber, 0),
      daily_limit: finiteNumber,
      total_limit: finiteNumber,
    }),
  ),
  eligible: flag,
  redemptions_enabled: flag,
  items: v.nullish(v.array(item), []),
})

export const rewardsAccountSchema = v.object({ codes_enabled: flag, items: v.nullish(v.array(item), []) })

const historyRecord = v.object({
  id: v.union([v.string(), finiteNumber]),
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

/**
 * The total counts beyond this page; the history view compares it with the offset to tell whether
 * there is a next page.
 */
export const historyPageSchema = v.object({ items: v.array(historyRecord), total: finiteNumber })

/** With an id or token that the desktop refuses to send, a confirmed preview would stay pending for good. */
export const redemptionPreviewSchema = v.object({
  item_id: v.pipe(v.string(), v.uuid()),
  name: v.string(),
  price: finiteNumber,
  balance_after: finiteNumber,
  preview_token: v.pipe(previewToken, v.nonEmpty()),
  reward: v.nullish(reward),
  ...period,
})

export const redemptionReceiptSchema = v.object({
  name: v.string(),
  reward: v.nullish(reward),
  plan_name: text,
  ...period,
})
/**
 * The reward must be present here, though one of an unfamiliar kind still passes as undefined.
 */
export const claimReceiptSchema = v.object({ reward })

export const codePreviewSchema = v.object({
  name: text,
  reward: v.nullish(reward),
  preview_token: v.nullish(previewToken),
  already_claimed: flag,
  receipt: v.nullish(claimReceiptSchema),
})

/**
 * The catch-all option puts undefined into the union's output, and views get to deal with
 * describable rewards only.
 */
export type Reward = NonNullable<v.InferOutput<typeof reward>>
export type RedemptionItem = v.InferOutput<typeof item>
export type Referral = v.InferOutput<typeof referralSchema>
export type PointsAccount = v.InferOutput<typeof pointsAccountSchema>
export type RewardsAccount = v.InferOutput<typeof rewardsAccountSchema>
export type HistoryRecord = v.InferOutput<typeof historyRecord>
/**
 * The catalog isn't part of the service's answer. RedemptionStore adds it from the chosen item.
 */
export type RedemptionPreview = v.InferOutput<typeof redemptionPreviewSchema> & { catalog?: 'rewards' }
export type RedemptionReceipt = v.InferOutput<typeof redemptionReceiptSchema>
export type CodePreview = v.InferOutput<typeof codePreviewSchema>
export type ClaimReceipt = v.InferOutput<typeof claimReceiptSchema>

export function rewardsCatalogPath({ catalog }: { catalog?: string | null }): string {
  // Null, a missing catalog or any other value leads to the points service.
  return catalog === 'rewards' ? '/v1/activity-rewards' : '/v1/activity-points'
}
