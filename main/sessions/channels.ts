import { DesktopError, invalidInput, standardError } from '../../common/errors/index.ts'
import type { RegisterHandler } from '../core/index.ts'
import { draftKeys } from './drafts/draft-keys.ts'
import type { DraftStore } from './drafts/draft-store.ts'

interface SessionChannelDependencies {
  drafts: DraftStore
  accountRevision(): number
}

export function registerSessionChannels(
  registerHandler: RegisterHandler,
  dependencies: SessionChannelDependencies,
): void {
  const { drafts, accountRevision } = dependencies
  const checkRevision = (revision: unknown) => {
    if (revision !== accountRevision()) throw standardError('SESSION_CHANGED')
  }

  registerHandler('vrd:business-draft', request => {
    if (request?.key === draftKeys.notifications) throw new DesktopError('FORBIDDEN', '提醒状态由桌面服务管理。')
    checkRevision(request?.revision)
    return drafts.action(request)
  })

  registerHandler('vrd:project-organization', request => {
    checkRevision(request?.revision)
    if (typeof request.action?.kind !== 'string') throw invalidInput('无效的项目分组操作。')
    return drafts.projectOrganization(request.action)
  })
}
