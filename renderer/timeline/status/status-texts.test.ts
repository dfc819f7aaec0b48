/*
 * Checks which words `composerStatusText` gives for a conversation, and when it gives none. The
 * cases change a few fields of one running conversation in turn `t1`, with `sending` true
 * throughout.
 */
import { expect, test } from 'vitest'
import { aConversation, anApproval, anItem, aRecovery } from '../../../common/conversation/conversation.fixture.ts'
import type { ConversationState } from '../../../common/conversation/index.ts'
import { composerStatusText } from './status-texts.ts'

const writing = anItem({ status: 'inProgress' })

test.each<[string, Partial<ConversationState>, string | undefined]>([
  ['an answer is being written', { items: [writing] }, '正在回复…'],
  ['the last answer is of an earlier turn', { items: [writing], turnId: 't2' }, '思考中…'],
  ['the connection has come back', { recovery: aRecovery({ phase: 'recovered' }) }, '思考中…'],
  ['the connection is down', { recovery: aRecovery() }, undefined],
  ['the user is asked', { approvals: [anApproval()] }, undefined],
  ['the turn is being stopped', { status: 'stopping' }, undefined],
  ['an old failure still stands', { status: 'failed', error: '失败' }, '正在发送…'],
])('the line above the composer when %s', (_case, fields, text) => {
  // `fields` is spread last, so a case can replace the status or the turn: `failed` takes the
  // place of `running` and leads to the sending text.
  expect(composerStatusText(aConversation({ status: 'running', turnId: 't1', ...fields }), true)).toBe(text)
})
