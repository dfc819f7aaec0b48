/*
 * Builds complete sample records and views for tests, with defaults that a caller overrides field
 * by field. The defaults fit together: the row's `projectId` is the project's id, and the open
 * view selects both. Overrides are spread last and shallowly, so a nested value such as `roots` is
 * replaced whole.
 */
import { aConversation } from '../conversation/conversation.fixture.ts'
import type { ProjectRecord } from '../runtime/index.ts'
import { draftToDocument, emptySessionDraft, newComposerQueue, type QueueItem } from './composer.ts'
import type { SessionRow } from './session-row.ts'
import type { HomeView, WorkbenchView } from './workbench-view.ts'

export function aProject(fields: Partial<ProjectRecord> = {}): ProjectRecord {
  const roots = [{ path: '/projects/rna-seq' }]
  return { id: 'p1', name: 'rna-seq', roots, metadata: {}, updatedAt: 1, position: 0, ...fields }
}

export function aSessionRow(fields: Partial<SessionRow> = {}): SessionRow {
  return {
    id: 's1',
    projectId: 'p1',
    name: '差异表达',
    preview: '',
    updatedAt: 1,
    archived: false,
    status: 'idle',
    ...fields,
  }
}

export function aQueueItem({ text = '再画一张图', ...fields }: Partial<QueueItem> & { text?: string } = {}): QueueItem {
  const { id = 'q1' } = fields
  // The document's id follows the item's: `q1` gives `q1-document`, so items with different ids
  // don't share one. A `document` among the fields replaces this one, and `text` then has no
  // effect.
  const document = draftToDocument({ text, attachments: [] }, `${id}-document`)
  return { id, document, effort: 'medium', permissionRevision: 0, status: 'queued', ...fields }
}

/** The project `p1` with its session `s1` open and at rest. */
export function aWorkbenchView(fields: Partial<WorkbenchView> = {}): WorkbenchView {
  return {
    projects: [aProject()],
    projectId: 'p1',
    sessions: [aSessionRow()],
    nextCursor: null,
    archived: false,
    sessionId: 's1',
    state: aConversation(),
    hasMoreHistory: false,
    draft: emptySessionDraft(),
    composer: newComposerQueue(),
    pendingSteers: [],
    hasUnresolvedSteer: false,
    ...fields,
  }
}

/**
 * Selects no project and lists no rows; a test for `homeSnapshot` or `homeRecent` passes those
 * itself.
 */
export function aHomeView(fields: Partial<HomeView> = {}): HomeView {
  return {
    projects: [aProject()],
    projectId: null,
    sessions: [],
    nextCursor: null,
    archived: false,
    sessionId: null,
    state: null,
    draft: emptySessionDraft(),
    ...fields,
  }
}
