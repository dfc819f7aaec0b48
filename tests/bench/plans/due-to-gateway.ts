/*
 * Measures how much longer a due plan takes to reach the model than a task sent from home. Each
 * round sends one of either kind through the same lab, under a text of its own by which its model
 * request is found.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { newId } from '../../../lib/pure/clock.ts'
import { bundlePrograms, PlanningLab, patience } from '../../plan-kills/planning-lab.ts'
import { eventually } from '../../support/eventually.ts'
import { type Figure, median } from '../measuring/figure.ts'

const rounds = 7

export async function dueToGateway(): Promise<Figure> {
  const lab = new PlanningLab(await bundlePrograms())
  const msUntilModel = async (text: string, startedAt: number) => {
    // The first match counts, so a later request that repeats the text does not move the time.
    const findRequest = () => lab.modelRequests.find(({ body }) => body.includes(text))
    const { at } = await eventually('the model request', findRequest, patience)
    // Lets the turn end, and moves the next start to another moment between two claims.
    await sleep(3000 + Math.random() * 500)
    return at - startedAt
  }
  try {
    await lab.open()
    const { user, projectId, revision } = lab
    const fromHome = [] as number[]
    const fromPlan = [] as number[]
    for (let round = 0; round < rounds; round++) {
      const text = `home-${round}`
      const sentAt = performance.now()
      await user.act({
        kind: 'homeSubmit',
        key: newId(),
        revision,
        projectId,
        text,
        files: [],
        permission: 'workspace',
      })
      fromHome.push(await msUntilModel(text, sentAt))
      await lab.addDuePlan(`plan-${round}`)
      // The clock starts once the plan has been added, while the home time includes the submit
      // call.
      fromPlan.push(await msUntilModel(`plan-${round}`, performance.now()))
    }
    // Medians of 1,400 ms and 600 ms give 800 ms, within the goal.
    const value = median(fromPlan) - median(fromHome)
    return {
      name: 'a due run reaches the gateway later than a task from home by',
      value,
      unit: 'ms',
      goal: { atMost: 1000 },
    }
  } finally {
    await lab.close()
  }
}
