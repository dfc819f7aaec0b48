/*
 * Builds a collaboration notifier over scripted service answers and recording outputs. The
 * `server`, `settings` and `presence` objects it hands back are consulted anew at each request or
 * call, so a test steers later behaviour by changing them in place. Changes passed to `receive`
 * are wrapped into a page event for the account's present generation, and what comes of them is
 * found in the mocks of `output`.
 */
import { onTestFinished, vi } from 'vitest'
import type { BusinessChange, BusinessChangesEvent, ConversationRef } from '../../../common/account/index.ts'
import type { WindowPresence } from '../../../common/presence.ts'
import { normalizeNotificationPreferences } from '../../../common/settings/index.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import { hex32, type TestAccount } from '../account.fixture.ts'
import type { AccountDrafts } from '../account-drafts.ts'
import { aChange, aPage } from '../changes/change-page.fixture.ts'
import { CollaborationNotifier } from './collaboration-notifier.ts'
import type { NotifierOutput } from './notifier-session.ts'

export const direct: ConversationRef = { kind: 'direct', id: `direct_thread_${hex32}` }
export const group: ConversationRef = { kind: 'group', id: `group_${hex32}` }
export const messenger = 'GET /api/v1/collaboration/'

/**
 * The number is padded to 32 digits: 7 becomes `message_`, then 31 zeros and a 7.
 */
export const messageId = (number: number) => `message_${String(number).padStart(32, '0')}`

export function aMessage(number: number, { kind, id } = direct, change_kind = 'updated'): BusinessChange {
  return aChange({ entity_type: kind, entity_id: id, change_kind, message_id: messageId(number) })
}

/** The window is hidden, nothing is muted, and every message is somebody else's. */
export function aNotifier(made: TestAccount, drafts: AccountDrafts, beforeSettings = async () => {}) {
  const presence: WindowPresence = { phase: 'running', visible: false, minimized: false, focused: true }
  const settings = normalizeNotificationPreferences()
  const server = { unread: 3, preferences: { muted: false } as object, message: {} as object }
  const output = {
    presence: () => presence,
    unread: vi.fn<NotifierOutput['unread']>(),
    show: vi.fn<NotifierOutput['show']>(),
    clear: vi.fn<NotifierOutput['clear']>(),
  }
  made.service.on(`${messenger}unread-summary`, () => ({ available: true, message_unread_total: server.unread }))
  made.service.on(`${messenger}bootstrap`, () => ({ principal: { id: 'me' } }))
  // One prefix serves two lookups, told apart by the end of the path: the mute preference, or else
  // the message itself.
  made.service.on(`${messenger}conversation-features`, ({ path }) => {
    // The id asked for stands next to last in the path and is echoed. `server.message` is spread
    // last, so a test can replace the sender with `me`, the principal that bootstrap names.
    const message = { message_id: path.split('/').at(-2), sender_principal_id: 'friend', ...server.message }
    return path.endsWith('/preferences') ? server.preferences : { items: [message] }
  })
  // The copy is taken after `beforeSettings` resolves, so a test can hold a read open, or change
  // the settings during it.
  const preferences = () => beforeSettings().then(() => ({ ...settings }))
  const notifier = new CollaborationNotifier({ ...made, drafts, output, preferences, clock: systemClock })
  onTestFinished(() => notifier.close())

  const receive = (items: BusinessChange[], rest: Partial<BusinessChangesEvent> = {}) => {
    const event = { revision: made.account.generation, domain: 'collaboration', generation: 1, online: true } as const
    // `rest` comes last and can replace the page or add `baseline`.
    return notifier.receive({ ...event, page: aPage({ items }), ...rest })
  }
  return { notifier, receive, output, presence, settings, server }
}
