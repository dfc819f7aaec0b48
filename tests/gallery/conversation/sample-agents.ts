/*
 * Provides the sample agents and what they did in the turn `delegated`, along with two builders
 * for the matching timeline items. Nodes, participants, file change and symbols refer to each
 * other by thread id, path or position, so a change to one has to be carried through the others.
 * `sampleTree` brings them together as the state the sub-agent panel shows.
 */
import {
  aConversation,
  anAgentNode,
  anAgentTree,
  anItem,
  aUserMessage,
} from '../../../common/conversation/conversation.fixture.ts'
import {
  agentSymbolCatalog,
  type CollabToolCall,
  type DisplayItem,
  type RootTurnSummary,
  type TurnParticipant,
} from '../../../common/conversation/index.ts'
import { diff } from '../items/sample-texts.ts'

/**
 * The order matters: participants are picked by position, and symbols are handed out in the same
 * order.
 */
const nodes = [
  anAgentNode({ threadId: 'quality', displayName: '质量控制', preview: 'M07 的文库偏小，可以保留。', unread: 2 }),
  anAgentNode({ threadId: 'pathways', displayName: '通路富集', status: 'failed' }),
  anAgentNode({ threadId: 'papers', displayName: '文献核对', status: 'running', preview: '正在查找 Cidea 的报道' }),
  anAgentNode({ threadId: 'figures', displayName: '作图', status: 'running', waitingInput: true }),
]

/**
 * Used in the turn's summary and in the agent's own timeline, so both show the same change to the
 * same file.
 */
const change = { path: '/projects/rna-seq/scripts/qc.R', kind: { type: 'update' as const }, diff }
const source = { threadId: 'quality', turnId: 'c1', itemId: 'patch', name: '质量控制' }

/**
 * Takes name and path from the node at that position, and lets `fields` override the defaults.
 * Position 1 with `status: 'failed'` gives `pathways` as a failed participant with no output
 * paths.
 */
function aParticipant(position: number, fields: Partial<TurnParticipant>): TurnParticipant {
  const { threadId, displayName: name, agentPath } = nodes[position] ?? anAgentNode()
  const nothing = { childTurnIds: [], interactionRefs: [], outputPaths: [] }
  return { threadId, name, agentPath, ...nothing, outputsComplete: true, status: 'completed', ...fields }
}

/**
 * `rootTurnId` must equal the id of the turn in the sample conversation that hands out the work,
 * or the summary has no turn to belong to.
 */
const delegated: RootTurnSummary = {
  rootThreadId: 's1',
  rootTurnId: 'delegated',
  revision: 1,
  complete: true,
  issues: [],
  pendingSummary: true,
  participants: [aParticipant(0, { outputPaths: [change.path] }), aParticipant(1, { status: 'failed' })],
  children: [
    {
      ...source,
      agentPath: '/root/quality',
      status: 'completed',
      scope: '检查样本质量',
      conclusion: 'M07 的文库偏小，可以保留。',
      deliverables: [],
      files: [change.path],
      verification: 'read_by_root',
    },
  ],
  files: [
    {
      path: change.path,
      target: change.path,
      availability: 'readable',
      needsReview: false,
      operations: [{ source, originalPath: change.path, change, status: 'completed' }],
    },
  ],
}

/**
 * Pairs the first four symbols of the catalog with the four nodes; if the catalog were shorter,
 * the last nodes would get none. The selected state is one conversation for whichever agent is
 * chosen, so the panel shows the same items for all of them.
 */
export const sampleTree = anAgentTree({
  nodes,
  summary: { rootThreadId: 's1', revision: 1, syncing: false, complete: true, issues: [], turns: [delegated] },
  symbolsByThreadId: Object.fromEntries(
    agentSymbolCatalog
      .slice(0, nodes.length)
      .map(({ id, tone }, position) => [
        nodes[position]?.threadId,
        { schemaVersion: 1, catalogVersion: '0.1.0', id, tone },
      ]),
  ),
  selectedState: aConversation({
    status: 'completed',
    items: [
      aUserMessage({ text: '检查样本质量' }),
      anItem({ id: 't1:qc', type: 'commandExecution', text: 'Rscript scripts/qc.R' }),
      anItem({ id: 't1:patch', type: 'fileChange', fileChange: { changes: [change] } }),
      anItem({ text: 'M07 的文库偏小，可以保留。' }),
    ],
  }),
})

/**
 * A call counts as pending only while its status is `inProgress`. Input and output are marked as
 * missing, to show a call of which no text is known.
 */
export function aCall(tool: string, receiverThreadIds: string[], status = 'completed'): Partial<DisplayItem> {
  const payload = { text: '', source: 'missing', truncated: false } as const
  const pending = status === 'inProgress'
  const call: CollabToolCall = {
    tool,
    receiverThreadIds,
    respondingThreadIds: [],
    pending,
    input: payload,
    output: payload,
  }
  // Only a pending call has a deadline, five minutes (300,000 ms) after this function is called.
  if (pending) call.waitDeadlineAt = Date.now() + 300_000
  return { type: 'collabAgentToolCall', status, collabToolCall: call }
}

/**
 * The path follows from the id, so `quality` becomes `/root/quality`, the same path as in the
 * turn's summary.
 */
export function anActivity(kind: string, agentThreadId: string): Partial<DisplayItem> {
  return { type: 'subAgentActivity', subAgentActivity: { kind, agentThreadId, agentPath: `/root/${agentThreadId}` } }
}
