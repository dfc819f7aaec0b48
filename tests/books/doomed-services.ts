// node doomed-services.js --data <folder> --port <port>: the local services. At each message they set up a market.

import { randomUUID } from 'node:crypto'
import { enrol } from '../../services/account/enrolment.ts'
import type { Reward } from '../../services/rewards/rewards.ts'
import { startServicesInChild } from '../support/services/services-in-child.ts'
import { type Market, marketRules } from './market.ts'

const { origin, office } = await startServicesInChild()

/**
 * Each call creates its own accounts, items and code, so markets in the same database do not
 * compete with one another.
 */
function openMarket(): Market {
  const { startingPoints, price, stock } = marketRules
  const rewards: Reward[] = [
    { type: 'refresh_card', card_kind: '5h', quantity: 1, valid_days: 30 },
    { type: 'membership', plan: 'ultra', months: 1 },
  ]
  // A random value in place of a phone number keeps accounts distinct, even after a restart on the
  // same data.
  const newAccountId = () => enrol(office, { phone: randomUUID(), password: 'unused' }).id
  const twice = newAccountId()
  const rival = newAccountId()
  // 250 points pay for two items at 100; with the claim's 100 they pay for a third.
  for (const id of [twice, rival]) office.points.book(id, startingPoints, '开市')
  return {
    tokens: [twice, twice, rival].map(id => office.sessions.open(id)),
    itemIds: rewards.map(reward =>
      office.shop.addItem({ catalog: 'rewards', name: reward.type, reward, price, remaining: stock }),
    ),
    code: office.activityCodes.add({ name: randomUUID(), reward: { type: 'points', points: price }, remaining: 1 }),
  }
}

// Listens before the origin is sent, so that a parent which asks at once gets its answer.
process.on('message', () => process.send?.(openMarket()))
process.send?.({ origin })
