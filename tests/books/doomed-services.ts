// node doomed-services.js --data <folder> --port <port>: the local services. At each message they set up a market.

import { randomUUID } from 'node:crypto'
import { enrol } from '../../services/account/enrolment.ts'
import { ScriptedModel } from '../../services/model/scripted-model.ts'
import type { Reward } from '../../services/rewards/rewards.ts'
import { startServer } from '../../services/server.ts'
import { readSettings } from '../../services/settings.ts'
import { Clock } from '../../services/store/clock.ts'
import { type Market, marketRules } from './market.ts'

const clock = new Clock()
const { origin, office } = await startServer({
  ...readSettings(process.argv.slice(2), {}),
  passwordCost: 16,
  samples: [],
  clock,
  model: new ScriptedModel({ clock }),
  watcher: { textMessage: () => {}, failed: error => console.error(error) },
})

function openMarket(): Market {
  const { startingPoints, price, stock } = marketRules
  const rewards: Reward[] = [
    { type: 'refresh_card', card_kind: '5h', quantity: 1, valid_days: 30 },
    { type: 'membership', plan: 'ultra', months: 1 },
  ]
  const [twice = 0, rival = 0] = [1, 2].map(() => enrol(office, { phone: randomUUID(), password: 'unused' }).id)
  for (const id of [twice, rival]) office.points.book(id, startingPoints, '开市')
  return {
    tokens: [twice, twice, rival].map(id => office.sessions.open(id)),
    itemIds: rewards.map(reward =>
      office.shop.addItem({ catalog: 'rewards', name: reward.type, reward, price, remaining: stock }),
    ),
    code: office.activityCodes.add({ name: randomUUID(), reward: { type: 'points', points: price }, remaining: 1 }),
  }
}

process.on('message', () => process.send?.(openMarket()))
process.once('disconnect', () => process.exit())
process.send?.({ origin })
