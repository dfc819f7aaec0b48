import { isDeepStrictEqual } from 'node:util'
import type { Operation } from '../../relay/host-operations.ts'
import type { Relay } from '../../relay/relay.ts'
import { secondMs } from '../../store/durations.ts'
import { sha256 } from '../../store/tokens.ts'
import { type Catalogue, catalogueOf } from '../catalogue.ts'
import type { Pages } from '../pages.ts'
import { interrupted } from './errand.ts'
import type { Result } from './ledger.ts'

/** An operation whose computer ended, or failed, while it was carrying it out. */
export interface Doubt {
  computerId: string
  operation: Operation
  /** When the window sent it, in milliseconds. */
  since: number
}

type Look = (operation: Operation, catalogue: Catalogue, sinceSeconds: number) => Result | undefined

const editedProject: Look = ({ project_id, expected_revision }, { projects }) => {
  const revision = projects.find(({ id }) => id === project_id)?.revision
  return revision === Number(expected_revision) + 1 ? { project_id, revision } : undefined
}

/** Each returns the operation's result, if the catalogue shows that it has taken effect. */
const looks: Partial<Record<string, Look>> = {
  'project.update': editedProject,
  'project.archive': editedProject,
  'project.restore': editedProject,
  'project.create': ({ name }, { projects }, since) => {
    const project = projects.find(listed => listed.name === name && listed.updated_at >= since)
    return project && { project_id: project.id }
  },
  'session.create': ({ operation_id, project_id }, { sessions }) => {
    const session_id = `draft:mobile-${sha256(operation_id).slice(0, 32)}`
    return sessions.some(({ id }) => id === session_id) ? { project_id, session_id } : undefined
  },
  'session.restore': ({ project_id, session_id }, { sessions }) =>
    sessions.some(({ id, archived }) => id === session_id && !archived) ? { project_id, session_id } : undefined,
  'session.files': ({ project_id, session_id, expected_revision, paths }, { sessions }) => {
    const wanted = { revision: Number(expected_revision) + 1, paths }
    const isSet = sessions.some(({ id, topicFiles }) => id === session_id && isDeepStrictEqual(topicFiles, wanted))
    return isSet ? { project_id, session_id, revision: wanted.revision } : undefined
  },
}

const mostPages = 5

const isMessage = ({ kind }: Operation) => kind === 'session.send' || kind === 'queue.enqueue'

export const canBeSettled = (operation: Operation): boolean =>
  isMessage(operation) || Object.hasOwn(looks, operation.kind)

/** The ids of the messages that a page shows, in the history or still in the queue. */
function messageIdsOf({ items, composer }: Record<string, unknown>): unknown[] {
  const sent = arrayOf(items).map(item => Object(item).clientId)
  const queued = arrayOf(Object(composer).items).map(item => Object(item).document?.id)
  return [...sent, ...queued]
}

function arrayOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** Finds out from a computer's catalogue and history what became of an uncertain operation. */
export class Settler {
  constructor(private readonly dependencies: { relay: Relay; pages: Pages }) {}

  /** Leaves it uncertain when the computer doesn't answer. */
  async settle(doubt: Doubt, signal: AbortSignal): Promise<void> {
    const { relay, pages } = this.dependencies
    const { computerId, operation } = doubt
    // A computer publishes its catalogue before it answers a read, so any answer proves that one to be fresh.
    if (!(await pages.ask(computerId, { query: { kind: 'files.list', project_id: '' } }, signal))) return
    const since = Math.floor(doubt.since / secondMs)
    const catalogue = catalogueOf(relay, computerId)
    const result = isMessage(operation)
      ? await this.findMessage(doubt, catalogue, since, signal)
      : looks[operation.kind]?.(operation, catalogue, since)
    if (result === 'no-answer') return
    const receipt = result
      ? ({ status: 'applied', result } as const)
      : ({ status: 'rejected', result: { code: interrupted } } as const)
    relay.operations.settle(computerId, operation.operation_id, receipt)
  }

  /** A first message may have made a thread of which its draft never learnt, so the project's new sessions count too. */
  private async findMessage(
    { computerId, operation }: Doubt,
    { sessions }: Catalogue,
    since: number,
    signal: AbortSignal,
  ) {
    const { project_id, operation_id } = operation
    const recent = sessions.filter(session => session.project_id === project_id && session.updated_at >= since)
    for (const session_id of new Set([String(operation.session_id), ...recent.map(({ id }) => id)])) {
      let cursor: string | undefined
      for (let count = 0; count === 0 || (cursor && count < mostPages); count++) {
        const page = await this.dependencies.pages.ask(computerId, { session_id, cursor }, signal)
        if (!page) return 'no-answer'
        const isThere = messageIdsOf(page).includes(`mobile-${operation_id}`)
        if (isThere) return { project_id, session_id: page.session_id }
        cursor = typeof page.next_cursor === 'string' ? page.next_cursor : undefined
      }
    }
    return undefined
  }
}
