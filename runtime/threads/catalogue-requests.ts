/*
 * Answers the requests that list, read, rename, archive and delete threads, and those on projects,
 * straight from the store. Most handlers pass their parameters to one store method and shape the
 * result. Deleting is the exception: it must check, unload, remove the rows and then the files, in
 * that order, because other processes may use the same threads.
 */
import type { Core } from '../core.ts'
import type { RequestHandlers } from '../extension.ts'
import { mapPage } from '../store/paging.ts'
import type { TurnRunner } from '../turns/turn-runner.ts'
import { RpcError } from '../wire/rpc-error.ts'
import type { LoadedThreads } from './loaded-threads.ts'
import { recordOf, recordWithTurnsOf } from './thread-record.ts'

/** What any process can answer of any thread and project, loaded or not. */
export function catalogueRequests(core: Core, runner: TurnRunner, loaded: LoadedThreads): RequestHandlers {
  const { database, rollouts, threads, turns, items, projects } = core.store

  // Looks in the database and not in this process's memory, so a turn that runs in another process
  // counts too.
  function refuseRunning(ids: string[]): void {
    const running = ids.find(id => turns.running(id))
    if (running) throw new RpcError(`a turn is still running in thread ${running}`)
  }

  return {
    'thread/list': params => mapPage(threads.list(params), thread => recordOf(core, thread)),
    'thread/read': ({ threadId, includeTurns }) => ({
      thread: (includeTurns ? recordWithTurnsOf : recordOf)(core, threads.read(threadId)),
    }),
    'thread/turns/list': params => turns.list(threads.read(params.threadId).id, params),
    'thread/items/list': params => {
      // If this process runs a turn of the thread, its progress is saved first, so that the list
      // does not lag behind it.
      runner.find(threads.read(params.threadId).id)?.checkpoint()
      return items.list(params)
    },
    'thread/name/set': done(({ threadId, name }) => threads.rename(threadId, name)),
    'thread/archive': done(({ threadId }) => threads.setArchived(threadId, true)),
    'thread/unarchive': done(({ threadId }) => threads.setArchived(threadId, false)),
    'thread/delete': async ({ threadId }) => {
      // An unknown id throws here, before anything is unloaded.
      const ids = [...threads.childrenOf(threadId), threads.read(threadId)].map(thread => thread.id)
      // Checked before unloading, so that a refused request leaves the threads loaded.
      refuseRunning(ids)
      await Promise.all(ids.map(id => loaded.unload(id)))
      database.transaction(() => {
        // Checked again inside the transaction, because another process may have begun a turn
        // while the unloading was awaited.
        refuseRunning(ids)
        for (const id of ids) threads.remove(id)
      })
      // Only after the transaction has gone through, since removed files would not come back if it
      // failed.
      for (const id of ids) rollouts.remove(id)
      // Deleted text can outlive its row in the database's write-ahead log.
      database.emptyLogs()
      return {}
    },

    'project/list': params => projects.list(params),
    'project/create': params => ({ project: projects.create(params) }),
    'project/import': done(params => projects.create(params, params.threads)),
    'project/update': done(params => projects.update(params)),
    'project/move': done(params => projects.move(params)),
  }
}

/**
 * For requests whose answer is empty: whatever the change returns is dropped. It is not awaited,
 * so the change must do its work synchronously for its errors to reach the client.
 */
function done<Params>(change: (params: Params) => unknown): (params: Params) => Record<string, never> {
  return params => {
    change(params)
    return {}
  }
}
