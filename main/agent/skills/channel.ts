/*
 * Registers the handler behind the `vrd:skills` bridge call. Each call first needs a local
 * session, for which a cached one is enough, and then a verified runtime. The payload is validated
 * and handed to the session manager's skills catalog, and the answer is given only if the account
 * revision is still the one read before the action began.
 */
import type { SkillsRequest } from '../../../common/agent/index.ts'
import type { DeclaredAnswerOf } from '../../../common/bridge/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import { fieldsOf, hasOnlyKeys, isTextBetween } from '../../../lib/pure/records.ts'
import type { AccountClient } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { SkillsCatalog } from './skills-catalog.ts'

interface ChannelDependencies extends Pick<DesktopCore, 'registerHandler' | 'state'> {
  account: AccountClient
  sessionManager: { skills: SkillsCatalog }
}

export function registerSkillsChannel({ registerHandler, state, account, sessionManager }: ChannelDependencies): void {
  registerHandler('vrd:skills', async payload => {
    await account.requireLocalSession({ allowCached: true })
    if (!state.runtimeStatus.verified) throw new DesktopError('RUNTIME_UNAVAILABLE', state.runtimeStatus.message)
    const sameAccount = new Fence(() => [account.state().revision], 'SESSION_CHANGED', '账户已变更，请重新打开技能。')
    // Validation runs before `action` is called, so a malformed payload never enters the catalog's
    // queue.
    const result: unknown = await sameAccount.after(sessionManager.skills.action(validateSkillsRequest(payload)))
    return result as DeclaredAnswerOf<'vrd:skills'>
  })
}

function validateSkillsRequest(value: unknown): SkillsRequest {
  const { kind, projectId, sessionId, ...rest } = fieldsOf(value)
  const isId = (id: unknown) => isTextBetween(id, 1, 300)
  // Both scope ids may be left out, but one that is present must be text of 1 to 300 characters.
  const hasScope = [projectId, sessionId].every(id => id === undefined || isId(id))
  const { id, generation, forceReload = false } = rest
  // `rest` no longer holds the kind and the scope ids, so any key besides `forceReload` fails a
  // list: `{ kind: 'list', id: 'x' }` is refused.
  const isList = kind === 'list' && hasOnlyKeys(rest, ['forceReload']) && typeof forceReload === 'boolean'
  const isDetail = kind === 'detail' && hasOnlyKeys(rest, ['id', 'generation']) && isId(id) && isId(generation)
  if (!hasScope || !(isList || isDetail)) throw new Error('INVALID_INPUT')
  return value as SkillsRequest
}
