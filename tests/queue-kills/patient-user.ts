/*
 * Acts on the desktop program through its bridge and chooses each step from the latest view.
 * Workbench requests pass through `act`, which keeps the answer in `lastView` for the trial's
 * checks. `write` brings a text into the queue, and `seeThrough` repeats `glance` until `nextStep`
 * finds nothing left to do. A failed request there is noted and followed by a fresh look, since a
 * kill can break off any of them.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { BridgeResult } from '../../common/bridge/index.ts'
import { isActiveStatus, isRecovering } from '../../common/conversation/index.ts'
import {
  type ComposerOperation,
  ViewReader,
  type WorkbenchRequest,
  type WorkbenchView,
} from '../../common/workbench/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { KillableProgram } from '../support/machine/killable-program.ts'

const glanceMs = 30

/** Does what a person does, by the window's own requests, and decides on nothing but what the window shows. */
export class PatientUser {
  lastView: WorkbenchView | undefined

  constructor(
    private readonly desktop: KillableProgram,
    private readonly note: (line: string) => void,
  ) {}

  async ask<Value>(channel: string, payload?: unknown): Promise<Value> {
    const result = await this.desktop.ask<BridgeResult<Value>>({ channel, payload })
    if (!result.ok) throw new Error(`${result.code} ${result.message}`)
    return result.value
  }

  async act(request: WorkbenchRequest): Promise<WorkbenchView> {
    // A new reader for each request carries nothing over from an answer of a process that has
    // since been killed.
    const reader = new ViewReader(newId())
    this.lastView = reader.unpack(await this.ask('vrd:workbench', { ...request, readerId: reader.id })) as WorkbenchView
    return this.lastView
  }

  /** Until the text has left the composer. A send that fails keeps it in the queue, for `seeThrough`. */
  async write(text: string, signal: AbortSignal): Promise<void> {
    const { sessionId } = await this.insist({ kind: 'snapshot' }, signal)
    let view = await this.insist({ kind: 'draft', sessionId: sessionId ?? '', text }, signal)
    // An enqueue may have worked although its answer was lost. So the next snapshot decides, not
    // the result: the text is sent again only while the draft still holds it, and with the
    // revision just read.
    while (view.draft.text) {
      await this.act(composerRequest(view, { type: 'enqueue' })).catch(error => this.note(messageOf(error)))
      view = await this.insist({ kind: 'snapshot' }, signal)
    }
  }

  /** Stays with the session until nothing is left to send and nothing runs. */
  async seeThrough(signal: AbortSignal): Promise<void> {
    // Has no limit of its own. Only the signal ends a wait that leads nowhere, by making `sleep`
    // reject.
    while (!(await this.glance())) await sleep(glanceMs, undefined, { signal })
  }

  /** A person tries again. What never works shows when the trial runs out of time. */
  private async insist(request: WorkbenchRequest, signal: AbortSignal): Promise<WorkbenchView> {
    while (true) {
      try {
        return await this.act(request)
      } catch (error) {
        this.note(messageOf(error))
        await sleep(glanceMs, undefined, { signal })
      }
    }
  }

  private async glance(): Promise<boolean> {
    try {
      const next = nextStep(await this.act({ kind: 'snapshot' }))
      if (typeof next === 'string') return next === 'done'
      this.note(next.kind === 'composer' ? next.operation.type : next.kind)
      // Even a step that worked returns false below, so that `done` rests on a later view.
      await this.act(next)
    } catch (error) {
      this.note(messageOf(error))
    }
    return false
  }
}

function nextStep(view: WorkbenchView): WorkbenchRequest | 'wait' | 'done' {
  const { state, composer } = view
  const sessionId = view.sessionId ?? ''
  if (!state) return { kind: 'sessionOpen', id: sessionId }
  if (isRecovering(state.recovery) || isActiveStatus(state.status)) return 'wait'
  // A failed recovery marked `manual` gets no reconnect and falls through to the queue.
  if (state.recovery?.phase === 'failed' && !state.recovery.manual) return { kind: 'taskReconnect', sessionId }

  const [head] = composer.items
  if (!head) return 'done'
  // Sending an uncertain message again could put it into the history twice. If it had not arrived
  // after all, the trial's comparison would miss it.
  if (head.status === 'uncertain') return composerRequest(view, { type: 'resolveAccepted', id: head.id })
  if (head.status === 'failed') return composerRequest(view, { type: 'dispatch', id: head.id })
  return composer.paused ? composerRequest(view, { type: 'resume' }) : 'wait'
}

function composerRequest({ sessionId, composer }: WorkbenchView, operation: ComposerOperation): WorkbenchRequest {
  return { kind: 'composer', sessionId: sessionId ?? '', revision: composer.revision, operation }
}
