/*
 * Loads and filters the session list, and reads or stores what the sidebar needs. The commands
 * change the shared context, whose search and archive filters outlast the request; the queries
 * return their result on top of the empty home view.
 */
import { invalidInput } from '../../../common/errors/index.ts'
import { emptySidebarPreferences, validateSidebarPreferences } from '../../../common/projects/index.ts'
import { selectOnlySession } from '../lists/session-list.ts'
import { sidebarSessions } from '../lists/sidebar-sessions.ts'
import { openSelectedSession } from '../open/open-sessions.ts'
import type { Commands, Queries } from './kind-handlers.ts'
import { homeView } from './views.ts'

export const listCommands = {
  async snapshot(context) {
    if (context.sessions.length === 0) await context.list()
    if (selectOnlySession(context)) await context.fence().after(context.persist())
    // A selected session whose loading has already failed isn't opened again by each snapshot.
    if (!context.sessionLoadErrors.has(context.data.sessionId ?? '')) await openSelectedSession(context)
  },

  async sessions(context, { search, archived, cursor }) {
    // A filter that is left out keeps its last value, so a request with just a cursor reads on in
    // the same list. Search text is cut at 200 characters, not refused.
    if (typeof search === 'string') context.search = search.slice(0, 200)
    if (typeof archived === 'boolean') context.archived = archived
    await context.list(cursor)
  },
} satisfies Commands

export const listQueries = {
  async sidebarSessions(context, request) {
    const sidebarPage = await sidebarSessions(context, request)
    return { ...homeView(context), sidebarPage }
  },

  async sidebarPreferences(context, { revision, value }) {
    await context.checkHomeRevision(revision)
    // Without a value this is a plain read. A given value is validated before it replaces the
    // stored one, so a refused one changes nothing.
    if (value !== undefined) {
      if (!validateSidebarPreferences(value)) throw invalidInput('侧栏偏好无效。')
      context.data.sidebarPreferences = value
      await context.persist()
    }
    return { ...homeView(context), sidebarPreferences: context.data.sidebarPreferences ?? emptySidebarPreferences() }
  },
} satisfies Queries
