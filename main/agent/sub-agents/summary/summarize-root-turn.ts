/*
 * Builds the summary of one root turn from the root's items and those of the children involved.
 * Refs in the root's items and links in the children's turns decide who is involved. One
 * `TurnFiles` then collects the file changes of the root and of each child turn, and only its
 * finished records allow a child's files and verification to be filled in. Gaps become issues,
 * which make the turn incomplete instead of failing it; a lost connection or unreadable root items
 * do fail it.
 */
import type {
  ChildTurnSummary,
  DeliverableEntry,
  InteractionRef,
  RootTurnSummary,
  TurnFileRecord,
  TurnParticipant,
} from '../../../../common/conversation/index.ts'
import type { RuntimeItem, RuntimeTurn } from '../../../../common/runtime/index.ts'
import { parseDeliverables } from '../../display/deliverables.ts'
import { textsOfParts } from '../../display/item-text.ts'
import type { RootLink } from '../root-link.ts'
import { outputPathsOf, recordedReview, verificationOf } from './child-review.ts'
import { collectInteractionRefs } from './interaction-refs.ts'
import type { Family, FamilyChild } from './read-family.ts'
import type { SummaryHistory } from './summary-history.ts'
import { type AgentTurn, sourceOf, TurnFiles } from './turn-files.ts'

interface Sources {
  link: RootLink
  history: SummaryHistory
  family: Family
  /** The task directory's real path. */
  directory: string
}

/** What one child has to do with the root turn. */
interface Involvement {
  child: FamilyChild
  refs: InteractionRef[]
  turns: RuntimeTurn[]
  issues: string[]
}

/**
 * A root turn with one of these calls may have caused a child turn whose link is missing.
 */
const workGivingKinds = ['spawnAgent', 'followupTask', 'sendInput', 'resumeAgent']

/** Returns nothing for a turn in which no child took part. Its `revision` is left to the caller. */
export async function summarizeRootTurn(sources: Sources, turn: RuntimeTurn): Promise<RootTurnSummary | undefined> {
  const { link, history, family, directory } = sources
  const { rootThreadId } = link
  const items = await history.items(rootThreadId, turn)
  const refs = items.flatMap(item => collectInteractionRefs(item, turn.id))
  // A ref to a thread that the runtime didn't list can't be assigned to a child, so it becomes an
  // issue and not a participant.
  const strangers = refs.filter(({ threadId }) => !family.listedIds.has(threadId))
  const issues = [...family.ownershipIssues, ...strangers.map(() => '交互对象归属尚未同步')]
  const involved = family.children.flatMap(child => findInvolvement(child, refs, turn.id) ?? [])
  // With an issue but no child, a summary is still returned, so that the gap shows.
  if (involved.length === 0 && issues.length === 0) return undefined

  const turnFiles = new TurnFiles(directory, link.check)
  // The root comes first, then the children one by one, all into the same collection. A file that
  // several of them touched can so end in one record.
  issues.push(...(await turnFiles.collect({ threadId: rootThreadId, turnId: turn.id, name: '主智能体' }, items)))
  const children: ChildTurnSummary[] = []
  for (const involvement of involved) children.push(...(await readChildTurns(sources, involvement, turnFiles)))
  // Must follow the loop above, because `readChildTurns` adds to these lists while it reads.
  issues.push(...involved.flatMap(involvement => involvement.issues))

  const files = await turnFiles.finish()
  const review = recordedReview(items, turn.id)
  // Until here each child has an empty file list and `pending_root_review`; both depend on the
  // records of all agents together.
  for (const child of children) {
    child.files = pathsTouchedBy(child, files)
    child.verification = verificationOf(child, files, review)
  }
  // Leaves a summary pending only once the root turn has ended; a running one can still read about
  // its children.
  const isUnreviewed = children.some(({ verification }) => verification === 'pending_root_review')
  return {
    rootThreadId,
    rootTurnId: turn.id,
    revision: 0,
    complete: issues.length === 0,
    issues,
    children,
    participants: involved.map(involvement => participantOf(involvement, children)),
    files,
    pendingSummary: turn.status !== 'inProgress' && isUnreviewed,
  }
}

/**
 * A child is involved through a ref or a linked turn. Its failed listing always counts as an
 * issue, a missing link only if this root turn may have caused the lost turn: after `sendInput` it
 * does, after a mere `wait` for a child with other linked turns it doesn't.
 */
function findInvolvement(child: FamilyChild, allRefs: InteractionRef[], rootTurnId: string): Involvement | undefined {
  const refs = allRefs.filter(({ threadId }) => threadId === child.threadId)
  const turns = child.turns.filter(turn => turn.rootTurnId === rootTurnId)
  if (refs.length === 0 && turns.length === 0) return undefined
  // A turn without a link is no gap in a root turn that merely waited for the child or read about it.
  const mayOwnLostTurn =
    turns.length > 0 || child.turns.length === 0 || refs.some(({ kind }) => workGivingKinds.includes(kind))
  const issues = [child.listIssue, mayOwnLostTurn ? child.linkIssue : undefined].filter(issue => issue !== undefined)
  return { child, refs, turns, issues }
}

/** Adds what goes wrong to the involvement's issues. */
async function readChildTurns(
  { history, link }: Sources,
  { child: { threadId, displayName: name, agentPath }, turns, issues }: Involvement,
  turnFiles: TurnFiles,
): Promise<ChildTurnSummary[]> {
  const summaries: ChildTurnSummary[] = []
  for (const turn of turns) {
    // A lost connection is thrown on. Any other failure leaves out this turn alone and is noted as
    // an issue.
    const items = await history.items(threadId, turn).catch(() => link.check().then(() => undefined))
    if (!items) {
      issues.push(`${name}：产出待同步`)
      continue
    }
    const agent = { threadId, turnId: turn.id, name }
    const fileIssues = await turnFiles.collect(agent, items)
    // The items of an ended turn would otherwise come from memory at the next rebuild, with the
    // same gaps.
    if (fileIssues.length > 0) history.forget(threadId, turn.id)
    issues.push(...fileIssues)
    // The scope is the text of the turn's first user message, empty if there is none.
    summaries.push({
      ...agent,
      agentPath,
      status: turn.status,
      scope: textsOfParts(items.find(item => item.type === 'userMessage')?.content, 'text').join('\n'),
      conclusion: conclusionOf(turn, items),
      error: turn.error?.message,
      deliverables: await deliverablesOf(agent, items, turnFiles),
      files: [],
      verification: 'pending_root_review',
    })
  }
  return summaries
}

function conclusionOf({ status }: RuntimeTurn, items: RuntimeItem[]): string {
  const messages = items.filter(item => item.type === 'agentMessage')
  // A running turn has no conclusion before its final answer. An ended one falls back on its last
  // message of whatever phase.
  return messages.findLast(({ phase }) => status !== 'inProgress' || phase === 'final_answer')?.text ?? ''
}

async function deliverablesOf(agent: AgentTurn, items: RuntimeItem[], files: TurnFiles): Promise<DeliverableEntry[]> {
  // A later registration replaces the earlier ones; their entries aren't merged.
  const registration = items.findLast(parseDeliverables)
  if (!registration) return []
  const entries: DeliverableEntry[] = []
  for (const { path: registered, name } of parseDeliverables(registration) ?? []) {
    const { path, availability } = await files.resolve(registered)
    entries.push({ path, name, availability, source: sourceOf(agent, registration.id) })
  }
  return entries
}

/**
 * Both ids must match, so a child's second turn doesn't take over the files of its first.
 */
function pathsTouchedBy({ threadId, turnId }: ChildTurnSummary, files: TurnFileRecord[]): string[] {
  return files
    .filter(({ operations }) =>
      operations.some(({ source }) => source.threadId === threadId && source.turnId === turnId),
    )
    .map(({ path }) => path)
}

/**
 * A child without a summarised turn gets the status `interacted`. If it has no issues either, its
 * outputs count as complete, because there are none to wait for.
 */
function participantOf({ child, refs, turns, issues }: Involvement, children: ChildTurnSummary[]): TurnParticipant {
  const own = children.filter(({ threadId }) => threadId === child.threadId)
  return {
    threadId: child.threadId,
    name: child.displayName,
    agentPath: child.agentPath,
    childTurnIds: turns.map(({ id }) => id),
    interactionRefs: refs,
    outputPaths: [...new Set(own.flatMap(outputPathsOf))],
    outputsComplete: issues.length === 0 && own.every(({ status }) => status !== 'inProgress'),
    status: own.at(-1)?.status ?? 'interacted',
  }
}
