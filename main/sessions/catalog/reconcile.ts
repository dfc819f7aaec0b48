/*
 * Compares where the stored threads are now, by archive state and project, with what the desktop
 * state says, and corrects the state. alignState does this for any state and also silences
 * archived sessions, while alignSelection drops sessions from the open list of the loaded account.
 * The live path saves when something changed; the path for a stored state only alters the object
 * it was given.
 */
import { pauseQueue, pauseReasons } from '../../../common/workbench/index.ts'
import { readThreadArchiveStates } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'
import {
  clearSelectedSession,
  type DesktopState,
  setDirectoryEntry,
  updateLocalSession,
} from '../state/desktop-state.ts'

type Places = Awaited<ReturnType<typeof readThreadArchiveStates>>

/** What only the loaded account's state has around it. */
type Live = Pick<SessionContext, 'sessions' | 'projectName' | 'events'>

/** Follows what another program, or another runtime of ours, did to the threads. Returns whether anything changed. */
export async function reconcileSessionCatalog(context: SessionContext): Promise<boolean> {
  const { data, home, sessions, runtimes } = context
  if (!context.owner) return false
  const ids = [...storedThreadIds(data), ...sessions.map(({ id }) => id), ...runtimes.keys()]
  // The fence makes this fail if the account changes during the read, before places are applied to
  // the wrong state.
  const places = await context.fence().after(readThreadArchiveStates(home, ids))
  // Both calls stand in an array because each must run for its effects. Joined with ||, a change
  // in the first would skip the second.
  const changed = [alignState(data, places, context), alignSelection(context, places)].includes(true)
  if (changed) context.saveSoon()
  return changed
}

/** The same for a state that was read from its file only to be looked at. */
export async function reconcileStoredState(data: DesktopState, home: string): Promise<void> {
  alignState(data, await readThreadArchiveStates(home, storedThreadIds(data)))
}

function storedThreadIds({ locals, taskDirectory, browserTasks, attention }: DesktopState): string[] {
  // Drafts are left out, as they have no thread to look up yet.
  const started = locals.filter(({ draft }) => !draft).map(({ id }) => id)
  return [...started, ...[taskDirectory ?? {}, browserTasks, attention].flatMap(records => Object.keys(records))]
}

function alignState(data: DesktopState, places: Places, live?: Live): boolean {
  const locals = new Map(data.locals.filter(({ draft }) => !draft).map(row => [row.id, row]))
  let changed = false
  for (const [id, place] of places) {
    const isElsewhere = (record: typeof place) =>
      record.archived !== place.archived || record.projectId !== place.projectId
    const local = locals.get(id)
    if (local && isElsewhere(local)) {
      updateLocalSession(data, id, place)
      changed = true
    }
    const entry = data.taskDirectory?.[id]
    // A missing entry is created as well, so every thread with a known place ends up in the
    // directory.
    if (!entry || isElsewhere(entry)) {
      // The name already in the directory wins, then the local session's, then the one in the open
      // list.
      const name = entry?.name ?? local?.name ?? live?.sessions.find(row => row.id === id)?.name ?? '未命名任务'
      const projectName = live?.projectName(place.projectId) ?? entry?.projectName ?? '本地项目'
      setDirectoryEntry(data, id, { name, projectName, ...place })
      changed = true
    }
    // This runs even when the place hasn't changed, because an archived session may have become
    // unread or got queued messages since. It reports a change only if there was something to
    // silence.
    if (place.archived && quieten(data, id, live)) changed = true
  }
  return changed
}

/** An archived session holds no browser, reports nothing and sends nothing. */
function quieten(data: DesktopState, id: string, live?: Live): boolean {
  const task = data.browserTasks[id]
  const attention = data.attention[id]
  const queue = data.composers[id]
  const holdsBrowser = task?.collaboration !== undefined
  const isUnread = attention?.read === false
  const wouldSend = queue !== undefined && queue.items.length > 0 && !queue.paused
  if (holdsBrowser) {
    delete task.collaboration
    // Only the loaded account has listeners to tell; a stored state just loses the field.
    live?.events.emit('browser-task-deleted', id)
  }
  if (isUnread) attention.read = true
  if (wouldSend) pauseQueue(queue, pauseReasons.archived)
  return holdsBrowser || isUnread || wouldSend
}

function alignSelection(context: SessionContext, places: Places): boolean {
  const { data, sessions } = context
  const hasLeft = (id: string) => {
    const place = places.get(id)
    // A thread without a known place counts as staying, so a gap in the answer doesn't remove a
    // session from view.
    return place !== undefined && (place.archived !== context.archived || place.projectId !== data.projectId)
  }
  // This is worked out before the selection is cleared, since clearing may change the id it is
  // based on.
  const openHasLeft = data.sessionId !== null && hasLeft(data.sessionId)
  if (openHasLeft) clearSelectedSession(data)
  context.sessions = sessions.filter(({ id }) => !hasLeft(id))
  return openHasLeft || context.sessions.length < sessions.length
}
