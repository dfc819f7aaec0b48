/*
 * Checks the facts that the composer derives from a session and the typed text, and which pasted
 * text is left out beside pasted files. Each row of the first table overrides a few fields of a
 * workbench view and lists just the facts that matter to it, as `toMatchObject` ignores the
 * others.
 */
import { expect, test } from 'vitest'
import { aConversation, anApproval, aUserMessage } from '../../../common/conversation/conversation.fixture.ts'
import { newComposerQueue, type WorkbenchView } from '../../../common/workbench/index.ts'
import { aQueueItem, aWorkbenchView } from '../../../common/workbench/workbench.fixture.ts'
import { textBesideFiles } from '../input/pasted-text.ts'
import { readComposer } from './composer-rules.ts'

const running = aConversation({ status: 'running', effectivePermission: 'workspace' })
const item = aQueueItem()
const queued = { ...newComposerQueue(), items: [item] }
/**
 * Its `clientId` is the document id of the queued item, the match by which a steered message
 * leaves the visible queue.
 */
const steer = { status: 'accepted', item: aUserMessage({ clientId: item.document.id }) } as const

test.each<[string, Partial<WorkbenchView>, string, object]>([
  ['nothing typed while a turn runs', { state: running }, ' ', { mode: 'stop', canSend: false }],
  ['a word typed while a turn runs', { state: running }, '好', { mode: 'queue', canSteer: true }],
  ['an open approval', { state: { ...running, approvals: [anApproval()] } }, '好', { canSend: true, canSteer: false }],
  [
    'an emptied edit',
    { state: running, composer: { ...queued, editingId: item.id } },
    '',
    { mode: 'saveEdit', offersSteer: false },
  ],
  ['a queued message', { composer: queued }, '', { mode: 'send', modelLockReason: '处理完队列消息后可切换模型' }],
  ['a message that became a steer', { composer: queued, pendingSteers: [steer] }, '', { visibleQueue: { items: [] } }],
  [
    'a wider permission in mid-turn',
    { state: running, composer: newComposerQueue('full') },
    '',
    { isPermissionDeferred: true },
  ],
  ['the first turn on its way', { state: aConversation({ status: 'starting' }) }, '', { isPermissionDeferred: false }],
])('the composer with %s', (_, fields, text, facts) => {
  // The lock is off in each row, so `canSend` follows from the text and attachments alone.
  expect(readComposer(aWorkbenchView(fields), text, false)).toMatchObject(facts)
})

// A lone path or the file's own name is dropped. Text with other words stays whole, and so does
// `my-gel.png`, which merely ends in the name.
test.each([
  ['C:\\图片\\gel.png', ''],
  [' gel.png\n', ''],
  ['file:///tmp/other.png', ''],
  ['见附图\n/tmp/gel.png', '见附图\n/tmp/gel.png'],
  ['my-gel.png', 'my-gel.png'],
])('of %j pasted with gel.png, %j is inserted', (text, inserted) => {
  expect(textBesideFiles(text, ['gel.png'])).toBe(inserted)
})
