/*
 * Builds a fake desktop with any number of projects and sessions, for tests of long sidebars. The
 * project list is fixed at the start, while sessions are made up anew for each page that is
 * requested, from the project id and their index.
 */
import {
  emptyProjectOrganization,
  emptySidebarPreferences,
  localProjectKey,
  type SidebarPreferences,
} from '../../../common/projects/index.ts'
import { newComposerQueue } from '../../../common/workbench/index.ts'
import { aHomeView, aProject, aSessionRow } from '../../../common/workbench/workbench.fixture.ts'
import { StandingDesktop } from '../../shell/desktop.fixture.ts'
import { FakeSessionManager } from '../workbench/session-manager.fixture.ts'

/** A desktop whose projects are all unfolded. Their sessions are named `分析 p<project>-<session>`. */
export function manyProjects(projectCount: number, sessionsEach: number, stored: Partial<SidebarPreferences> = {}) {
  const fake = new StandingDesktop()
  // The manager works on the same fake desktop, so both returned objects belong to one setup.
  const manager = new FakeSessionManager(fake)
  const projects = Array.from({ length: projectCount }, (_, at) =>
    aProject({ id: `p${at}`, name: `课题 ${at}`, position: at }),
  )
  // An explicit false for each project is what unfolds it. A `collapsed` in `stored` replaces this
  // whole record, as it is spread later.
  const collapsed = Object.fromEntries(projects.map(({ id }) => [localProjectKey(id), false]))
  manager.fields = { projects, projectId: 'p0' }
  fake.answer('vrd:project-organization', emptyProjectOrganization)
  fake.answerKinds('vrd:business-draft', { read: () => null, write: () => null })
  fake.answerKinds('vrd:workbench', {
    homeSnapshot: () => ({ ...aHomeView({ projects }), composer: newComposerQueue() }),
    sidebarPreferences: () => ({
      ...aHomeView(),
      sidebarPreferences: { ...emptySidebarPreferences(), collapsed, ...stored },
    }),
    sidebarSessions({ projectId, archived, search = '', cursor, limit = 0 }) {
      const ids = Array.from({ length: sessionsEach }, (_, at) => `${projectId}-${at}`)
      // The search is applied before the page is cut, so cursors count matching sessions only.
      const all = ids
        .map(id => aSessionRow({ id, projectId, name: `分析 ${id}` }))
        .filter(({ name }) => name.includes(search))
      const from = Number(cursor ?? 0)
      // The cursor is the index of the next session as text. With 25 sessions and a limit of 10
      // the pages start at 0, 10 and 20, and the last one gives null.
      const nextCursor = from + limit < all.length ? String(from + limit) : null
      return {
        ...aHomeView(),
        sidebarPage: { projectId, archived, search, sessions: all.slice(from, from + limit), nextCursor },
      }
    },
  })
  return { fake, manager }
}
