/*
 * Keeps at most one drop in memory and turns it into a transfer task. A `begin` hands out an id,
 * `append` adds batches under it, and `finish` passes all the paths on together. Each later
 * request goes through `touch`, which tests the id, the account and the age before it renews the
 * drop.
 */
import { type CloudDropAnswers, isDriveId, type StartedTransferTask } from '../../../common/drive/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { answerByKind } from '../../core/index.ts'

interface DropSessionDependencies {
  clock: Clock
  /** Fails when nobody is signed in. */
  accountFence(): Fence
  createTask(paths: string[], parentId: string | null): Promise<StartedTransferTask>
}

interface Drop {
  id: string
  parentId: string | null
  paths: string[]
  fence: Fence
  touchedAt: number
}

const lifetimeMs = 60_000
const mostPathsAtOnce = 200

/** Gathers the paths of one drop, which the bridge hands over in batches, into one task. */
export class DropSession {
  private drop?: Drop

  constructor(private readonly dependencies: DropSessionDependencies) {}

  request(payload: unknown) {
    // Made before the payload is looked at, so any request fails when nobody is signed in. Only
    // `begin` keeps the fence.
    const fence = this.dependencies.accountFence()
    return answerByKind<CloudDropAnswers>(
      payload,
      {
        begin: ({ parentId }) => this.begin(parentId, fence),
        append: ({ id, paths }) => append(this.touch(id), paths),
        finish: ({ id }) => {
          const { paths, parentId } = this.touch(id)
          // Forgotten before the task is made, so a second `finish` finds it expired and can't
          // make the task twice.
          this.drop = undefined
          return this.dependencies.createTask(paths, parentId)
        },
      },
      () => {
        // An expired drop is reported as such even when the kind of request is unknown.
        this.touch(fieldsOf(payload).id)
        return invalidInput('无效拖入操作。')
      },
    )
  }

  private begin(parentId: unknown, fence: Fence): { id: string } {
    if (parentId !== null && !isDriveId(parentId)) throw invalidInput('无效目标目录。')
    // Replaces an earlier drop, whose id is refused from then on.
    this.drop = { id: newId(), parentId, paths: [], fence, touchedAt: this.dependencies.clock.now() }
    return { id: this.drop.id }
  }

  private touch(id: unknown): Drop {
    const { drop } = this
    const now = this.dependencies.clock.now()
    if (!drop || drop.id !== id || !drop.fence.holds || now - drop.touchedAt > lifetimeMs) {
      this.drop = undefined
      throw new DesktopError('CLOUD_DROP_EXPIRED', '拖入操作已失效，请重新拖入。')
    }
    drop.touchedAt = now
    return drop
  }
}

function append(drop: Drop, paths: unknown): Record<string, never> {
  // The whole batch is tested before anything is added, so a refused one leaves the drop as it
  // was. The limit holds for one batch, not for the drop.
  if (!Array.isArray(paths) || paths.length > mostPathsAtOnce || !paths.every(path => matches(path, /^[^\0]+$/))) {
    throw invalidInput('只能拖入本机文件或文件夹。')
  }
  drop.paths.push(...paths)
  return {}
}
