import { type Page, threadNotFoundText } from '../../common/runtime/index.ts'
import type { Core } from '../core.ts'
import { type PageRequest, pageOf, pageSizeOf } from '../store/paging.ts'
import type { NewThread, StoredThread } from '../store/threads.ts'
import type { ThreadFacts } from '../tools/tool.ts'
import { RpcError } from '../wire/rpc-error.ts'

export function factsOf({ id, cwd, parentThreadId, settings }: NewThread): ThreadFacts {
  return { id, cwd, roots: settings.roots ?? {}, isRoot: parentThreadId === null }
}

/** The threads that may run turns in this process. Nothing of them is cached: other processes change them too. */
export class LoadedThreads {
  private readonly ids = new Set<string>()

  constructor(private readonly core: Core) {}

  has(id: string): boolean {
    return this.ids.has(id)
  }

  read(id: string): StoredThread {
    if (!this.ids.has(id)) throw new RpcError(threadNotFoundText + id)
    return this.core.store.threads.read(id)
  }

  list(request: PageRequest): Page<string> {
    const following = [...this.ids].filter(id => id > (request.cursor ?? '')).sort()
    return pageOf(following, pageSizeOf(request), id => id)
  }

  /** Waits for what the thread can't do without, such as a required tool server. */
  async prepare(thread: ThreadFacts): Promise<void> {
    await Promise.all(this.core.extensions.map(extension => extension.prepareThread?.(thread)))
  }

  add(id: string): void {
    this.ids.add(id)
  }

  async unload(id: string): Promise<void> {
    if (!this.ids.delete(id)) return
    await Promise.all(this.core.extensions.map(extension => extension.releaseThread?.(id)))
    this.core.connection.notify('thread/closed', { threadId: id })
  }
}
