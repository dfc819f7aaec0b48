/*
 * Matches what pages report against the one input the agent has under way in each page.
 * `agentInput` registers the expected event, delivers it and waits; `hear` settles it when the
 * page reports the same event. Reports that do not match, from tabs that are not locked, raise the
 * task's revision, and the task's `HumanInputWatcher` uses the reports of unlocked tabs to judge
 * whether the user is idle.
 */
import { sameInputEvent } from '../../../../common/browser/index.ts'
import { deferred } from '../../../../lib/pure/waiting/deferred.ts'
import type { Timers } from '../../../../lib/waiting/timers.ts'
import type { Guest, GuestInput } from '../../../../shell/index.ts'
import type { BrowserTab } from '../../tabs/browser-tab.ts'
import type { BrowserTask } from '../../tabs/browser-task.ts'
import type { BrowserExecutionControl } from '../control/browser-execution-control.ts'
import { HumanInputWatcher } from './human-input-watcher.ts'

const confirmationMs = 150

export type SyntheticInput = Parameters<typeof sameInputEvent>[0]

interface PendingInput {
  sequence: number
  event: SyntheticInput
  epoch: number
  task: BrowserTask
  /**
   * Undefined stands for an input that the page was not seen to receive.
   */
  settle(observed: GuestInput | undefined): void
}

interface InputDiagnostic {
  sequence?: number
  expected?: SyntheticInput
  observed: SyntheticInput
  matched: boolean
  zoom: number
}

interface TabInputsDependencies {
  control: BrowserExecutionControl
  timers: Timers
  isLocked(tab: BrowserTab): boolean
}

/** Tells the agent's keys and clicks from the user's, as the pages report them. */
export class TabInputs {
  onInputDiagnostic: ((record: InputDiagnostic) => void) | undefined
  /**
   * At most one input for each page, otherwise a report could not be assigned.
   */
  private readonly pending = new Map<Guest, PendingInput>()
  private readonly watchers = new WeakMap<BrowserTask, HumanInputWatcher>()
  private readonly revisions = new WeakMap<BrowserTask, number>()
  /**
   * Shared by all tasks and pages; the first input gets 1.
   */
  private sequence = 0

  constructor(private readonly dependencies: TabInputsDependencies) {}

  follow(tab: BrowserTab, guest: Guest): void {
    const release = () => this.watcherOf(tab.task).releaseSource(guest.id)
    guest.events.on('input', input => this.hear(tab, guest, input))
    guest.events.on('blur', release)
    // After these events no confirmation is to be expected, so a waiting input ends as unconfirmed
    // without using up its time.
    for (const name of ['navigation-started', 'crashed', 'destroyed'] as const) {
      guest.events.on(name, () => {
        release()
        this.pending.get(guest)?.settle(undefined)
      })
    }
  }

  /** How many of the user's inputs have reached the task's pages. */
  revisionOf(task: BrowserTask): number {
    return this.revisions.get(task) ?? 0
  }

  assertUserIsIdle(task: BrowserTask): number {
    // Must be the same clock as in `hear`. It does not follow changes of the system time, so
    // setting that back cannot prolong the quiet second.
    return this.watcherOf(task).assertIdle(performance.now())
  }

  /** Delivers an input, and says whether the page has seen that very one. */
  async agentInput<T>(task: BrowserTask, guest: Guest, event: SyntheticInput, deliver: () => Promise<T>) {
    const control = this.dependencies.control.of(task.id)
    // What is held down when the pause comes must still be let go.
    const isLateRelease = control.lease.phase === 'pausing' && (event.type === 'mouseUp' || event.type === 'keyUp')
    // A late release takes the epoch from the lease directly, because `assert` refuses input once
    // the agent no longer has control.
    const { epoch } = isLateRelease ? control.lease : control.assert()
    if (this.pending.has(guest)) throw new Error('INPUT_ALREADY_PENDING')
    const seen = deferred<GuestInput | undefined>()
    const sequence = ++this.sequence
    const settle = (observed: GuestInput | undefined) => {
      // The sequence is compared so that a late call cannot remove a newer input of the same page.
      if (this.pending.get(guest)?.sequence === sequence) this.pending.delete(guest)
      seen.resolve(observed)
    }
    // Registered before delivery, as the page may report the input while `deliver` is still
    // running. The time limit starts here too, so a slow delivery uses it up.
    this.pending.set(guest, { sequence, event, epoch, task, settle })
    const cancelTimer = this.dependencies.timers.after(confirmationMs, () => settle(undefined))
    try {
      const result = await deliver()
      const observed = await seen.promise
      return { result, sequence, input_delivery: observed ? 'observed' : 'unconfirmed', observed }
    } finally {
      cancelTimer()
      // Needed when `deliver` throws: an entry left behind would make each later input to this
      // page fail with `INPUT_ALREADY_PENDING`.
      settle(undefined)
    }
  }

  /**
   * Settling removes the entry during the loop, which a `Map` allows. The inputs concerned end as
   * unconfirmed.
   */
  abandonOtherEpochs(task: BrowserTask, epoch: number): void {
    for (const input of this.pending.values()) {
      if (input.task === task && input.epoch !== epoch) input.settle(undefined)
    }
  }

  private hear(tab: BrowserTab, guest: Guest, input: GuestInput): void {
    const pending = this.pending.get(guest)
    const matched = pending !== undefined && sameInputEvent(pending.event, input)
    const expected = pending && withoutKey(pending.event)
    const observed = withoutKey(input)
    this.onInputDiagnostic?.({ sequence: pending?.sequence, expected, observed, matched, zoom: guest.state.zoom })
    if (matched) pending.settle(input)
    // Comes after settling, because the agent's own inputs go to a locked tab. Nothing reported
    // there counts as the user's.
    if (this.dependencies.isLocked(tab)) return
    if (!matched) this.revisions.set(tab.task, this.revisionOf(tab.task) + 1)
    this.watcherOf(tab.task).record(input, performance.now(), guest.id)
  }

  private watcherOf(task: BrowserTask): HumanInputWatcher {
    const watcher = this.watchers.get(task) ?? new HumanInputWatcher()
    this.watchers.set(task, watcher)
    return watcher
  }
}

/** A key may be part of a password. */
const withoutKey = ({ type, x, y }: SyntheticInput): SyntheticInput => ({ type, x, y })
