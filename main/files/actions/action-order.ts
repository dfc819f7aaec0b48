import { DesktopError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import { isAtOrBelow } from '../../../lib/pure/text/project-paths.ts'
import { KeyedQueue } from '../../../lib/pure/waiting/keyed-queue.ts'

interface OrderedRequest {
  kind: string
  projectId: string
  path: string
  target?: string
}

type Work = (fence: Fence) => Promise<unknown>

interface PendingRead {
  projectId: string
  /** Absent once a change has been asked for: a later read must see that change. */
  key?: string
  result: Promise<unknown>
}

interface RunningCopy {
  projectId: string
  paths: string[]
  /** Never rejects. */
  ended: Promise<unknown>
}

const readKinds = ['read', 'list', 'stat']
const handOverKinds = ['reveal', 'external']
const maxPendingReads = 32

/**
 * A project's changes run one at a time. All else waits for the changes before it, and holds up nothing. So does a copy:
 * it takes as long as a large folder takes, and writes only where nothing was.
 */
export class ActionOrder {
  private readonly changes = new KeyedQueue()
  private readonly reads = new Set<PendingRead>()
  private readonly copies = new Set<RunningCopy>()
  private readGeneration: unknown

  constructor(private readonly generation: () => unknown) {}

  run(request: OrderedRequest, work: Work): Promise<unknown> {
    const { kind, projectId } = request
    const fence = new Fence(() => [this.generation()], 'SESSION_CHANGED', '账户已变更，请重新打开文件。')
    const fenced = () => {
      fence.check()
      return fence.after(work(fence))
    }
    // Quoted, so that no project's key is the start of another's.
    const queueKey = JSON.stringify(String(projectId))
    const afterChanges = () => this.changes.idle(queueKey).then(fenced)

    if (readKinds.includes(kind)) return this.share(request, afterChanges)
    if (handOverKinds.includes(kind)) return afterChanges()
    if (kind !== 'copy') return this.change(request, () => this.changes.run(queueKey, fenced))
    this.unshareReads(projectId)
    const earlier = Promise.all([this.changes.idle(queueKey), ...this.copiesAt(request)])
    return this.follow(request, earlier.then(fenced))
  }

  /** Under a copy a file's content may change, but not its name. A change that waits for that isn't in the queue yet. */
  private async change(request: OrderedRequest, enqueue: () => Promise<unknown>): Promise<unknown> {
    const copies = () => (request.kind === 'save' ? [] : this.copiesAt(request))
    while (copies().length > 0) await Promise.all(copies())
    this.unshareReads(request.projectId)
    return enqueue()
  }

  private copiesAt(request: OrderedRequest): Promise<unknown>[] {
    const own = pathsOf(request)
    const touches = (path: string) => own.some(each => isAtOrBelow(each, path) || isAtOrBelow(path, each))
    return [...this.copies].flatMap(({ projectId, paths, ended }) =>
      projectId === request.projectId && paths.some(touches) ? [ended] : [],
    )
  }

  private follow(request: OrderedRequest, result: Promise<unknown>): Promise<unknown> {
    const { projectId } = request
    const end = () => {
      this.copies.delete(copy)
      this.unshareReads(projectId)
    }
    const copy: RunningCopy = { projectId, paths: pathsOf(request), ended: result.then(end, end) }
    this.copies.add(copy)
    return copy.ended.then(() => result)
  }

  private unshareReads(projectId: string): void {
    for (const read of this.reads) {
      if (read.projectId === projectId) read.key = undefined
    }
  }

  private async share(request: OrderedRequest, start: () => Promise<unknown>): Promise<unknown> {
    const generation = this.generation()
    if (generation !== this.readGeneration) this.reads.clear()
    this.readGeneration = generation

    const key = JSON.stringify(request)
    const same = [...this.reads].find(read => read.key === key)
    if (same) return same.result
    if (this.reads.size >= maxPendingReads) throw new DesktopError('READ_BUSY', '文件读取仍在进行，请稍后重试。')
    const read: PendingRead = {
      projectId: request.projectId,
      key,
      result: start().finally(() => this.reads.delete(read)),
    }
    this.reads.add(read)
    return read.result
  }
}

const pathsOf = ({ path, target = path }: OrderedRequest) => [String(path), String(target)]
