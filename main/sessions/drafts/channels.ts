/*
 * Connects two window channels, one for drafts and one for the grouping of projects, to the draft
 * store. Both refuse a request whose revision isn't that of the current account, so a window that
 * still shows the former account can't read or write under the new one. Draft requests are then
 * sent on by their kind.
 */
import type { AnswersOf } from '../../../common/bridge/index.ts'
import { DesktopError, invalidInput, standardError } from '../../../common/errors/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { answerByKind, type KindHandlers, type RegisterHandler } from '../../core/index.ts'
import { draftKeys, invalidDraft } from './draft-keys.ts'
import type { DraftStore } from './draft-store.ts'

interface DraftChannelDependencies {
  drafts: DraftStore
  accountRevision(): number
}

export function registerDraftChannels(registerHandler: RegisterHandler, dependencies: DraftChannelDependencies): void {
  const { drafts, accountRevision } = dependencies
  const checkRevision = (revision: unknown) => {
    if (revision !== accountRevision()) throw standardError('SESSION_CHANGED')
  }

  const draftHandlers: KindHandlers<AnswersOf<'vrd:business-draft'>> = {
    read: ({ key }) => drafts.windowAction('read', key),
    write: ({ key, value }) => drafts.windowAction('write', key, value),
    clear: ({ key, value }) => drafts.windowAction('clear', key, value),
    'stage-file': ({ key, value }) => drafts.windowAction('stage-file', key, value),
    'read-file': ({ key, value }) => drafts.windowAction('read-file', key, value),
  }

  registerHandler('vrd:business-draft', request => {
    const { key, revision } = fieldsOf(request)
    // Refused before the revision is looked at, so this key gets the same answer whatever revision
    // comes with it.
    if (key === draftKeys.notifications) throw new DesktopError('FORBIDDEN', '提醒状态由桌面服务管理。')
    checkRevision(revision)
    return answerByKind(request, draftHandlers, invalidDraft)
  })

  registerHandler('vrd:project-organization', request => {
    const { revision, action } = fieldsOf(request)
    checkRevision(revision)
    // Only the presence of a textual `kind` is checked here; the action then goes to the store as
    // it came.
    if (typeof fieldsOf(action).kind !== 'string') throw invalidInput('无效的项目分组操作。')
    return drafts.projectOrganization(action)
  })
}
