import type { DisplayItem } from '../../../common/conversation/index.ts'
import type { WorkspaceTextFile } from '../../../common/remote/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { listWorkspaceTextFiles } from '../reads/text-files.ts'
import { findTaskSession, type HostParts } from './phone-commands.ts'
import type { PhoneTask } from './task-journal.ts'

export interface TaskInspection {
  task_id: string
  session_id: string
  sequence: number
}

const inspectionLastsMs = 15_000
const limits = { items: 100, textLength: 8000, bytes: MiB }
const shownTypes = new Set(['userMessage', 'agentMessage', 'commandExecution', 'fileChange'])

/** Tells the relay how the tasks stand that the phone has started or is looking at. */
export class TaskSnapshots {
  private readonly inspectedAt = new Map<string, number>()
  private readonly published = new Map<string, string>()

  constructor(
    private readonly host: HostParts,
    private readonly clock: Clock,
  ) {}

  inspect({ task_id, session_id, sequence }: TaskInspection): void {
    this.host.journal.noteTask(task_id, session_id, sequence)
    this.inspectedAt.set(task_id, this.clock.now())
    this.published.delete(task_id)
  }

  async publishChanged(): Promise<void> {
    const { journal, scope, check } = this.host
    const isInspected = (id: string) => this.clock.now() - (this.inspectedAt.get(id) ?? 0) <= inspectionLastsMs
    const watched = [...journal.tasks].filter(([id, { key }]) => key || isInspected(id))
    if (watched.length === 0) return
    const files = await listWorkspaceTextFiles(scope.workspace, undefined, [scope.workspace])
    // One that fails is tried again in the next round, and doesn't hide those behind it.
    for (const [id, task] of watched) await this.publish(id, task, files).catch(check)
  }

  private async publish(id: string, task: PhoneTask, files: WorkspaceTextFile[]): Promise<void> {
    const { journal, request } = this.host
    const session = await findTaskSession(this.host, task)
    if (!session?.state) return
    const { threadId, turnId, status, error, items, approvals } = session.state
    const ids = { session_id: session.sessionId, thread_id: threadId, turn_id: turnId }
    const body = { ...ids, status, error, items: mobileTaskItems(items), approval_count: approvals.length, files }
    const hash = sha256Hex(JSON.stringify(body))
    if (this.published.get(id) === hash) return

    const sequence = ++task.sequence
    await journal.save()
    await request(`/host/tasks/${id}`, { ...body, sequence, updated_at: new Date(this.clock.now()).toISOString() })
    this.published.set(id, hash)
  }
}

/** The newest that fit, oldest first. */
function mobileTaskItems(items: readonly DisplayItem[]): object[] {
  const newest = items.filter(({ type }) => shownTypes.has(type)).slice(-limits.items)
  const kept: object[] = []
  let bytesLeft = limits.bytes
  for (const { id, type, text, status } of newest.reverse()) {
    const item = { id, type, text: cutText(text, limits.textLength), status }
    bytesLeft -= Buffer.byteLength(JSON.stringify(item))
    if (bytesLeft < 0) break
    kept.unshift(item)
  }
  return kept
}
