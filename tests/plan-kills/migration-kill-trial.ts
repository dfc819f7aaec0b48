/*
 * Moves fifty local plans to the cloud while the desktop, the services or both are killed, and
 * repeats the migration until a pass reports that nothing remains. Afterwards each plan must have
 * arrived exactly once and be paused. The seed decides only how long each pass may run before a
 * kill; the victims take turns.
 */
import { deepEqual, equal } from 'node:assert/strict'
import { setTimeout as sleep } from 'node:timers/promises'
import type { AppSnapshot } from '../../common/app-snapshot.ts'
import type { CloudPlan, PlanMigrationStatus } from '../../common/plans/index.ts'
import { aLocalPlan } from '../../common/plans/plans.fixture.ts'
import { seededRandom } from '../support/random.ts'
import { bundlePrograms, PlanningLab, victimSets } from './planning-lab.ts'

const plansPerTrial = 50
const longestWaitMs = 400

/** Kills while old plans move to the cloud, until none of them is left. Returns how many kills that took. */
export async function killDuringMigration(seed: number): Promise<number> {
  const lab = new PlanningLab(await bundlePrograms())
  const random = seededRandom(seed)
  async function migrate(): Promise<PlanMigrationStatus> {
    // The revision is asked for on every pass, since a restart may lie between two of them.
    const { account } = await lab.user.ask<AppSnapshot>('vrd:snapshot')
    return lab.user.ask('vrd:cloud-plan-migration', { kind: 'migrate', revision: account.revision })
  }
  try {
    await lab.open()
    // Starting at 10 keeps all numbers at two digits, old-10 to old-59, so the titles are already
    // in the order that sort() gives below.
    const titles = Array.from({ length: plansPerTrial }, (_, index) => `old-${index + 10}`)
    const plans = titles.map(title => aLocalPlan({ id: title, title, projectId: lab.projectId }))
    await lab.user.ask('vrd:local-plan', { kind: 'write-draft', value: { plans } })

    let kills = 0
    for (let remaining = plansPerTrial; remaining > 0; ) {
      // It fails when its process dies, and counts the plans that it couldn't move when the services do.
      const pass = migrate().then(
        status => status.remaining,
        () => plansPerTrial,
      )
      // Whichever comes first decides: a pass that ends within the random wait, at most 400 ms, is
      // left alone, and a longer one is interrupted.
      const isOver = await Promise.race([pass.then(() => true), sleep(random() * longestWaitMs, false)])
      if (!isOver) {
        await lab.killAndRestart(victimSets[kills % victimSets.length] ?? [])
        kills++
      }
      // Waiting for the interrupted pass too keeps two from overlapping. If it was rejected, it
      // counts as 50 remaining, so another pass has to confirm the end.
      remaining = await pass
    }

    // The limit is twice the number of plans, which leaves room for duplicates to show up.
    const { items } = await lab.call<{ items: CloudPlan[] }>('plans?limit=100')
    const arrived = items.filter(({ migration_id }) => migration_id)
    deepEqual(arrived.map(({ config }) => config.title).sort(), titles)
    for (const { config, latest_run } of arrived) equal(latest_run?.state ?? config.status, 'paused')
    return kills
  } catch (cause) {
    throw new Error(`The migration with seed ${seed} failed:\n${lab.complaints}`, { cause })
  } finally {
    await lab.close()
  }
}
