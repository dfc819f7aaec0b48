/*
 * Lets plans fall due one after another and kills the desktop, the services or both while each is
 * running. A first run without a kill measures the machine, and the kills are timed by it. Every
 * run must reach an end before the next plan is made. Finally the messages on the disk are
 * counted, to see that no task was carried out twice.
 */
import { ok } from 'node:assert/strict'
import { setTimeout as sleep } from 'node:timers/promises'
import { type CloudPlan, isPlanRunActive, type PlanTarget } from '../../common/plans/index.ts'
import { eventually } from '../support/eventually.ts'
import { seededRandom } from '../support/random.ts'
import { runTrials } from '../support/trials.ts'
import { bundlePrograms, PlanningLab, type Programs, patience, victimSets } from './planning-lab.ts'

const killsPerTrial = 5

/** Kills between a plan's due time and its result, that many times. Returns the states in which the runs ended. */
export async function killDuringPlanRuns(scale: { kills: number; sideBySide: number }) {
  const programs = await bundlePrograms()
  return runTrials(scale, seed => runTrial(programs, seed))
}

async function runTrial(programs: Programs, seed: number): Promise<string[]> {
  const lab = new PlanningLab(programs)
  const random = seededRandom(seed)
  const story = [] as string[]
  // Also notes each change of state in the story, so that a failure shows what the runs went
  // through.
  const stateOf = async ({ id }: CloudPlan) => {
    const state = (await lab.call<CloudPlan>(`plans/${id}`)).latest_run?.state
    if (state && story.at(-1) !== state) story.push(state)
    return state
  }
  // A plan without a run has no state, which is falsy like an active one, so the wait goes on
  // until a run exists and has ended.
  const endOf = (plan: CloudPlan) =>
    eventually('the end of the run', () => stateOf(plan).then(it => !isPlanRunActive(it) && it), patience)
  try {
    await lab.open()
    // A run in peace shows how long one takes on this machine.
    const startedAt = performance.now()
    await endOf(await lab.addDuePlan('task-calm'))
    const runMs = performance.now() - startedAt
    const states: string[] = []
    for (let index = 0; index < killsPerTrial; index++) {
      const plan = await lab.addDuePlan(`task-${index}`)
      const victims = victimSets[(seed + index) % victimSets.length] ?? []
      // If the calm run took 2000 ms, the kill falls somewhere in the first 1200 ms after the plan
      // was made.
      const afterMs = random() * runMs * 0.6
      await sleep(afterMs)
      story.push(`KILL ${victims} after ${Math.round(afterMs)} ms of task-${index}`)
      await lab.killAndRestart(victims)
      states.push(await endOf(plan))
    }
    const messages = await messagesInHistory(lab)
    for (const [index, state] of states.entries()) {
      // A prefix match, so task-1 would also count task-10 if a trial had more than ten kills.
      const count = messages.filter(text => text.startsWith(`task-${index}`)).length
      // Success needs its message exactly once. A run that ended otherwise may have left one or
      // none, but not two.
      ok(state === 'success' ? count === 1 : count <= 1, `task-${index} is ${state} and stands ${count} times`)
    }
    return states
  } catch (cause) {
    throw new Error([`The trial with seed ${seed} failed:`, ...story, lab.complaints].join('\n'), { cause })
  } finally {
    await lab.close()
  }
}

/** Of every session, after a restart: only what is on the disk counts. */
async function messagesInHistory(lab: PlanningLab): Promise<string[]> {
  await lab.killAndRestart(['desktop'])
  const [target] = (await lab.call<{ items: PlanTarget[] }>('targets')).items
  const { sessions } = await lab.user.act({ kind: 'snapshot' })
  const messages: string[] = []
  // A session can be known to both the desktop and the target; the set keeps its messages from
  // being counted twice.
  for (const id of new Set([...sessions, ...(target?.sessions ?? [])].map(it => it.id))) {
    const { state } = await lab.user.act({ kind: 'sessionOpen', id })
    messages.push(...(state?.items ?? []).flatMap(({ type, text }) => (type === 'userMessage' ? (text ?? '') : [])))
  }
  return messages
}
