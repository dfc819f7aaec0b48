/*
 * Checks `conditionsOf` by building a situation and comparing one part of the result. `conditions`
 * starts from a situation in which sending works, and the small builders make fragments that a
 * table row spreads over it. A row therefore names only what departs from that start, and a
 * changed default shifts many rows at once. The tables cover the main button and the progress
 * line, the last two tests the archived flag and the split view.
 */
import { expect, test } from 'vitest'
import { anApproval } from '../../../common/conversation/conversation.fixture.ts'
import type { CloudComputer } from '../client/index.ts'
import { aCloudProject, aComputer, aWorkspace } from '../cloud.fixture.ts'
import type { Echo } from '../sending/echoes.ts'
import { conditionsOf, type Situation } from './conditions.ts'
import { messages, target } from './session.fixture.ts'

/**
 * Gives a whole workspace, so spreading two of these into one row doesn't merge them: the later
 * one wins.
 */
const on = (capabilities: CloudComputer['capabilities'], state = 'ready') => ({
  workspace: aWorkspace({ computer: aComputer({ capabilities, state }) }),
})
/**
 * Without `more` the file has no `value`, which alone keeps the draft from being sent. The text is
 * empty so that the file decides.
 */
const withFile = (more: object) => ({ draft: { text: '', files: [{ key: 'k', name: 'a.csv', size: 1, ...more }] } })
/**
 * With nothing added, this echo gives the sending text. A `taskStatus` silences the progress line,
 * unless the phase is 'failed'.
 */
const echo = (more: Partial<Echo>) => ({
  echoes: [
    { operationId: 'o', targetKey: '', text: '', attachments: [], sentAt: 0, phase: 'sending' as const, ...more },
  ],
})
const running = { snapshot: { status: 'running' } }
const blank = { draft: { text: ' ', files: [] } }
const uploaded = withFile({ value: { id: 'f' } })

function conditions(more: Partial<Situation>) {
  const view = { tab: 'messages', availableWidth: 1000, folded: false, hidden: false } as const
  const draft = { text: '画图', files: [] }
  // `more` comes last, so even an explicit `snapshot: undefined` replaces the empty snapshot. That
  // is how a row gets a session that hasn't been read.
  return conditionsOf({
    ...view,
    target,
    ...on({}),
    snapshot: {},
    busy: false,
    hasSubmission: false,
    typesAhead: false,
    echoes: [],
    draft,
    ...more,
  })
}

// The rows also fix the order of the modes: an edit comes first, then 'stop', then 'queue' or
// 'send'. With a turn running and a queue, a text gives 'queue' but a blank draft gives 'stop',
// since there is nothing to queue.
test.each<[string, Partial<Situation>, string, boolean]>([
  ['a text', {}, 'send', true],
  ['blanks', blank, 'send', false],
  ['an operation under way', { busy: true }, 'send', false],
  ['a session that isn’t read', { snapshot: undefined }, 'send', false],
  ['a stopped computer', on({}, 'stopped'), 'send', false],
  [
    'one that starts for a message',
    { ...on({ task_autostart_v1: true }, 'stopped'), snapshot: undefined },
    'send',
    true,
  ],
  ['another computer’s workspace', { target: { ...target, computerId: 'b' } }, 'send', false],
  ['an archived project', { workspace: aWorkspace({ projects: [aCloudProject({ archived: true })] }) }, 'send', false],
  ['a file alone', { ...on({ chat_controls: true }), ...uploaded }, 'send', true],
  [
    'a file that the computer doesn’t take',
    { ...on({ chat_controls: true, attachments: false }), ...uploaded },
    'send',
    false,
  ],
  ['a file on its way', { ...on({ attachments: true }), ...withFile({}) }, 'send', false],
  [
    'an expired file',
    { ...on({ attachments: true }), ...withFile({ value: { id: 'f' }, error: '过期' }) },
    'send',
    false,
  ],
  ['an approval, and no queue', { snapshot: { approvals: [anApproval()] } }, 'send', false],
  ['a turn, and no queue', running, 'stop', true],
  ['a turn and a queue', { ...running, ...on({ queue: true }) }, 'queue', true],
  ['a turn, a queue and no text', { ...running, ...on({ queue: true }), ...blank }, 'stop', true],
  ['only sub-agents at work', { treeStatus: 'children_running', ...blank }, 'stop', true],
  ['a queued message in the editor', { ...running, ...blank, editText: '改' }, 'saveEdit', true],
  ['that message emptied', { ...running, editText: ' ' }, 'saveEdit', false],
])('the button with %s', (_case, situation, mode, enabled) => {
  expect(conditions(situation).primary).toEqual({ mode, enabled })
})

// Earlier checks win here: the tree's text hides a running turn, and a failed echo is passed over.
// In the last row the status still says running, but the timing of that turn says completed, so no
// text is shown.
test.each<[Partial<Situation>, string]>([
  [{ ...running, ...echo({ taskStatus: 'waiting_turn' }) }, ''],
  [{ ...running, treeStatus: 'awaiting_summary' }, '等待主智能体汇总'],
  [{ snapshot: { status: 'running', approvals: [anApproval()] } }, '等待你的答复'],
  [{ ...running, ...echo({}) }, '正在发送…'],
  [{ snapshot: { status: 'inProgress', items: messages(1, 1) } }, '正在生成回答…'],
  [{ ...running, ...echo({ taskStatus: 'rejected', phase: 'failed' }) }, '正在思考…'],
  [{ ...running, ...on({}, 'stopping') }, ''],
  [echo({ phase: 'uncertain' }), ''],
  [{ snapshot: { status: 'running', turn_id: 't', turnTimings: { t: { status: 'completed' } } } }, ''],
])('progress %#', (situation, text) => {
  expect(conditions(situation).progressText).toBe(text)
})

test('nothing can be written in a project that another device has archived', () => {
  const projects = [aCloudProject({ archived: true })]
  expect(conditions({ workspace: aWorkspace({ projects }) }).archived).toBe(true)
})

// The widths 720 and 719 lie on either side of `splitFromPx`, which is itself wide enough for the
// split.
test.each([
  [720, false, true],
  [720, true, false],
  [719, false, false],
])('beside the files, in %i px and folded (%s), the conversation is visible: %s', (availableWidth, folded, visible) => {
  expect(conditions({ tab: 'files', availableWidth, folded }).conversationVisible).toBe(visible)
})
