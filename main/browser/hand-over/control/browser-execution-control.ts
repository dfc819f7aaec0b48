/*
 * Keeps one TaskControl for each task and turns chat messages into pauses or into leave to resume.
 * prepareMessage ties a message to the operation that is current when it is written; acceptMessage
 * later uses that entry up, and hands the text to grantMessage only if the operation is still the
 * same. The leave is stored as the control's intent, which resumeIntent and resumeStatus then
 * judge against the clock.
 */
import { isResumePhrase } from '../../../../common/browser/index.ts'
import type { BrowserControlLease, ResumeIntent } from './lease.ts'
import { authorizationOf, describeResume } from './resume-status.ts'
import { TaskControl, type TaskControlDependencies } from './task-control.ts'

const messageLifeMs = 120_000
const awaitedLimit = 100
/**
 * The whole message must be the phrase, with at most one closing mark: "保持暂停。" matches, a longer
 * sentence that contains it doesn't.
 */
const holdPhrase = /^(先不要操作|保持暂停|暂停网页操作)[。！!]?$/

/** The leases of all tasks, and what the user's chat messages mean for them. */
export class BrowserExecutionControl {
  private readonly tasks = new Map<string, TaskControl>()
  /** By task and message. One counts only for the operation during which it was written. */
  private readonly awaited = new Map<string, { operationId: string; expires: number }>()

  constructor(private readonly dependencies: TaskControlDependencies) {}

  /** A task that has no lease gets an idle one. */
  of(taskId: string): TaskControl {
    const control = this.tasks.get(taskId) ?? new TaskControl(taskId, this.dependencies)
    this.tasks.set(taskId, control)
    return control
  }

  find(taskId: string): TaskControl | undefined {
    return this.tasks.get(taskId)
  }

  get(taskId: string): BrowserControlLease | undefined {
    return this.tasks.get(taskId)?.lease
  }

  /** Those that aren't idle. */
  all(): BrowserControlLease[] {
    return [...this.tasks.values()].map(({ lease }) => lease).filter(({ phase }) => phase !== 'idle')
  }

  resumeIntent(taskId: string): ResumeIntent | undefined {
    const { lease, intent } = this.find(taskId) ?? {}
    return authorizationOf(lease, intent, this.now) === 'accepted' ? intent : undefined
  }

  resumeStatus(taskId: string) {
    return describeResume(this.get(taskId), this.find(taskId)?.intent, this.now)
  }

  prepareMessage(taskId: string, messageId: string): void {
    // Expired entries go first, so that they don't use up the 100 places. If all are still taken,
    // the message isn't recorded and acceptMessage will ignore it.
    for (const [key, { expires }] of this.awaited) {
      if (expires <= this.now) this.awaited.delete(key)
    }
    const operationId = this.get(taskId)?.operationId
    if (!operationId || this.awaited.size >= awaitedLimit) return
    this.awaited.set(JSON.stringify([taskId, messageId]), { operationId, expires: this.now + messageLifeMs })
  }

  acceptMessage(taskId: string, messageId: string, text: string): void {
    const key = JSON.stringify([taskId, messageId])
    const awaited = this.awaited.get(key)
    // Deleted before it is judged, so a second delivery of the same message does nothing, whatever
    // became of the first.
    this.awaited.delete(key)
    if (awaited && awaited.expires > this.now && awaited.operationId === this.get(taskId)?.operationId) {
      this.grantMessage(taskId, messageId, text)
    }
  }

  grantMessage(taskId: string, messageId: string, text: string): void {
    const control = this.find(taskId)
    // A hold phrase is obeyed in any phase, a resume phrase only once the user has control.
    if (control && holdPhrase.test(text.trim())) void control.pauseQuietly('user_pause')
    else if (control?.lease.phase === 'human' && isResumePhrase(text)) {
      control.intent = { operationId: control.lease.operationId, messageId, expires: this.now + messageLifeMs }
    }
  }

  rename(oldId: string, newId: string): void {
    const control = this.find(oldId)
    if (!control) return
    this.tasks.delete(oldId)
    this.tasks.set(newId, control)
    // The lease gets a new operation here, so leave given for the old one no longer counts.
    control.rename(newId)
  }

  remove(taskId: string): void {
    // Waiting steps hold the control itself, so dropping it from the map wouldn't stop them.
    this.find(taskId)?.remove()
    this.tasks.delete(taskId)
  }

  clear(): void {
    for (const taskId of [...this.tasks.keys()]) this.remove(taskId)
    this.awaited.clear()
  }

  private get now(): number {
    return this.dependencies.clock.now()
  }
}
