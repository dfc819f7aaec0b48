/*
 * Answers requests to load, save or remove cached conversation views, and applies change pages to
 * the same views. Requests arrive as unknown values, so their form is checked here before
 * AccountViews does the storing and writing. Each call carries an account revision, which must be
 * the one signed in now; a late call from an earlier session is refused before it can touch the
 * next account's views.
 */
import type { BusinessChangePage } from '../../../common/account/index.ts'
import {
  type ConversationViewSnapshot,
  validateConversationView,
  withdrawsContent,
} from '../../../common/collaboration/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { fieldsOf, isTextBetween } from '../../../lib/pure/records.ts'
import { AccountScoped, type CacheAccount } from '../account-scoped.ts'
import { AccountViews, type AccountViewsDependencies } from './account-views.ts'

interface ConversationViewCacheDependencies extends AccountViewsDependencies {
  account: CacheAccount & { readonly signedInRevision: number | undefined }
}

/** Keeps recently opened conversations as they were last seen, so that they show at once after a restart. */
export class ConversationViewCache {
  private readonly views: AccountScoped<AccountViews>

  constructor(private readonly dependencies: ConversationViewCacheDependencies) {
    this.views = new AccountScoped(dependencies.account, scope => new AccountViews(dependencies, scope), '账号已变更。')
  }

  async action(request: unknown): Promise<ConversationViewSnapshot[]> {
    const { kind, revision, view, conversationKind, id } = fieldsOf(request)
    // This also rules out a missing revision. While nobody is signed in, the account's own
    // revision can be undefined, and the comparison in viewsOf would take the two for equal.
    if (!Number.isSafeInteger(revision)) throw invalidInput('无效的会话缓存请求。')
    const views = this.viewsOf(revision)
    switch (kind) {
      case 'load':
        return views.load()
      case 'save':
        if (!validateConversationView(view)) throw invalidInput('无效的会话快照。')
        await views.save(view)
        return []
      case 'remove':
        if ((conversationKind !== 'direct' && conversationKind !== 'group') || !isTextBetween(id, 0, 256)) {
          throw invalidInput('无效的会话。')
        }
        await views.remove({ kind: conversationKind, id })
        return []
      default:
        throw invalidInput('无效的会话缓存操作。')
    }
  }

  async applyChanges(page: BusinessChangePage, revision: number): Promise<void> {
    // A page that withdraws nothing is passed over before the revision is compared, so it causes
    // no session error even when it comes late.
    if (withdrawsContent(page)) await this.viewsOf(revision).applyChanges(page)
  }

  close(): Promise<void> {
    return this.views.close()
  }

  private viewsOf(revision: unknown): AccountViews {
    if (revision !== this.dependencies.account.signedInRevision) {
      throw new DesktopError('SESSION_CHANGED', '请先登录当前账号。')
    }
    return this.views.current()
  }
}
