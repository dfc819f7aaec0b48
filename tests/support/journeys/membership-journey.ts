import type { Locator } from 'playwright-core'
import { expect } from 'vitest'
import { chooseFromAccountMenu, signIn } from '../person.ts'
import { type Journey, startJourney } from './journey.ts'

/** Signed in to the trial account, with its cards, orders and points. */
export async function aMember(): Promise<Journey> {
  const journey = await startJourney({ samples: ['membership', 'payments', 'rewards'] })
  await signIn(journey.page, journey.services.trial)
  return journey
}

export async function openMembershipPage(journey: Journey): Promise<void> {
  await chooseFromAccountMenu(journey.page, '订阅与账单')
  await journey.control('article', 'Ultra').waitFor()
}

export async function openRewards(journey: Journey, section: string, entry = '邀请与奖励'): Promise<Locator> {
  await chooseFromAccountMenu(journey.page, entry)
  await journey.control('button', section).click()
  return journey.control('dialog', entry)
}

/** Posts a form of the services' own pages, as its button would. */
export async function pressOnServicePage({ services: { origin } }: Journey, address: string): Promise<void> {
  const answer = await fetch(new URL(address, origin), { method: 'POST', headers: { origin } })
  expect(answer.status).toBe(200)
}
