/*
 * Runs the local plan service and scheduler for tests over a draft store in a temporary folder,
 * with sessions played in memory. Tests steer it through the mutable `world`, which the played
 * parts read at each call. Runs, stops and failures collect in arrays that outlive a restart, as
 * the store does. After a change, the scheduler has to settle before its effects are checked,
 * which `tickAt` and `endTurn` see to.
 */
import { onTestFinished } from 'vitest'
import type { LocalPlan } from '../../common/plans/index.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { createDevelopmentSealer } from '../core/storage/development-sealer.ts'
import { DraftStore } from '../sessions/drafts/draft-store.ts'
import type { CompletedTurn, LocalPlanRun } from '../sessions/index.ts'
import { LocalPlanService } from './local/local-plan-service.ts'
import type { PlanDrafts } from './local/plan-workspace.ts'
import { LocalPlanScheduler } from './scheduler/local-plan-scheduler.ts'
import type { SessionState } from './scheduler/run-end.ts'

/**
 * Text of up to five characters is a time on the fixed day: `09:00` becomes `2025-03-03T09:00`, in
 * local time as it has no zone. Longer text is parsed as it stands.
 */
const at = (time: string) => new Date(time.length > 5 ? time : `2025-03-03T${time}`).getTime()

/**
 * Shared by all worlds made in a test file, so a test should assign another object to
 * `world.session` instead of changing this one.
 */
const busySession: SessionState = {
  project_id: 'project',
  turn_id: 'turn',
  approval_count: 0,
  waiting_input: false,
  status: 'running',
  turnTimings: {},
}

export async function aDraftStore(accountKey: () => string): Promise<DraftStore> {
  const root = await temporaryFolder()
  return new DraftStore({ root, sealer: createDevelopmentSealer(root), accountKey })
}

/** Service and scheduler over a real store, with played sessions, at 08:00 on Monday 3 March 2025. */
export async function someLocalPlans(plans: LocalPlan[] = [], given: { drafts?: PlanDrafts; hold?: boolean } = {}) {
  const world = {
    account: 'ada',
    now: at('08:00'),
    refusal: undefined as Error | undefined,
    session: busySession,
    isFull: false,
  }
  const drafts = given.drafts ?? (await aDraftStore(() => world.account))
  // Service and scheduler get the same store, clock and account, so each sees what the other
  // writes.
  const shared = {
    drafts,
    clock: { now: () => world.now },
    findAccountKey: () => world.account,
    readSession: async () => world.session,
  }
  const turns = new Emitter<{ 'local-turn-completed': [turn: CompletedTurn] }>()
  const started = [] as LocalPlanRun[]
  const stopped = [] as string[]
  const failures = [] as unknown[]
  const sessions = {
    async runLocalPlan(run: LocalPlanRun) {
      // Thrown before the run is recorded, so a refused run neither appears in `started` nor uses
      // up a session number.
      if (world.refusal) throw world.refusal
      // `push` returns the new length, so the first run gets `session-1`, the default thread of
      // `tool` below.
      const sessionId = `session-${started.push(run)}`
      // A full world gives a draft id and no turn. `currentSessionId` strips the prefix, which
      // yields the id of the session that the draft became.
      if (world.isFull) return { sessionId: `draft:${sessionId}`, projectId: run.projectId }
      return { sessionId, projectId: run.projectId, turnId: 'turn' }
    },
    currentSessionId: (id: string) => id.replace('draft:', ''),
    stopLocalPlan: async (id: string) => void stopped.push(id),
  }
  // A restart calls this again: whatever service and scheduler hold only in memory is lost, while
  // the store and the emitter stay.
  const begin = () => {
    const service = new LocalPlanService(shared)
    const scheduler = new LocalPlanScheduler({
      ...shared,
      sessions,
      turns,
      executions: service.executions,
      holdNewExecutions: given.hold ?? false,
      report: failure => failures.push(failure),
    })
    scheduler.start()
    return { service, scheduler }
  }
  let life = begin()
  // Reads `life` when the test ends, so it stops the scheduler of the last restart and not the
  // first one.
  onTestFinished(() => life.scheduler.stop())
  if (plans.length > 0) await life.service.writeWorkspaceDraft({ plans }, 'ada')

  /** A job's writes queue one more tick. */
  const settle = () => life.scheduler.idle().then(() => life.scheduler.idle())
  return {
    world,
    drafts,
    started,
    stopped,
    failures,
    // A function, because a restart replaces the service and a kept reference would be to the old
    // one.
    service: () => life.service,
    scheduler: () => life.scheduler,
    plan: async (index = 0) => (await life.service.readWorkspaceDraft('ada'))?.plans[index],
    tool: (name: string, args: object, threadId = 'session-1') =>
      life.service.execute(`vrd_local_plan_${name}`, args, {
        owner: 'ada',
        threadId,
        turnId: 'turn',
        callId: '',
        check() {},
      }),
    async restart() {
      // Awaited, so that two schedulers don't work on the same store at once.
      await life.scheduler.stop()
      life = begin()
    },
    // Earlier work settles under the old time before the clock moves. Pausing and resuming then
    // makes the scheduler look at its plans again without waiting for a timer.
    async tickAt(time: string | number) {
      await settle()
      world.now = typeof time === 'number' ? time : at(time)
      life.scheduler.pause()
      life.scheduler.resume()
      await settle()
    },
    async endTurn(sessionId: string, fields: Partial<CompletedTurn> = {}) {
      const finishedAt = new Date(world.now).toISOString()
      const turn = { sessionId, name: '', projectId: null, cwd: undefined, artifacts: [], finishedAt }
      // `fields` comes last, so a test can override the status and anything else in the turn.
      turns.emit('local-turn-completed', { ...turn, status: 'completed', ...fields })
      await settle()
    },
  }
}
