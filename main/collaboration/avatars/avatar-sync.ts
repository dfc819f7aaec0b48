/*
 * Takes requests from the pages, checks their fields and hands them to the avatars of the account
 * revision that is signed in. A request that names another revision fails with SESSION_CHANGED.
 * Changes go the other way, from the watch through onChange to the change event.
 */
import type { AvatarReply, AvatarsChangedEvent } from '../../../common/collaboration/index.ts'
import { invalidInput, standardError } from '../../../common/errors/index.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { AccountScoped } from '../account-scoped.ts'
import { AccountAvatars, type AvatarSyncDependencies } from './account-avatars.ts'
import { AvatarDownloadLimiter } from './avatar-download-limiter.ts'
import { normalizeAvatarPath } from './avatar-path.ts'

/** Gives the window avatar pictures from a sealed cache, and tells it when one that is on screen has changed. */
export class AvatarSync {
  readonly events = new Emitter<{ change: [AvatarsChangedEvent] }>()
  private readonly avatars: AccountScoped<AccountAvatars>

  constructor(private readonly dependencies: AvatarSyncDependencies) {
    // Made outside the callback, so that successive accounts share its four slots.
    const downloads = new AvatarDownloadLimiter()
    this.avatars = new AccountScoped(dependencies.account, scope => {
      const onChange = (paths: string[]) => this.events.emit('change', { revision: scope.revision, paths })
      return new AccountAvatars({ ...dependencies, downloads, onChange }, scope)
    })
  }

  async read(request: unknown): Promise<AvatarReply> {
    const { path, revision } = fieldsOf(request)
    const avatarPath = normalizeAvatarPath(path)
    return this.avatarsOf(revision).read(avatarPath)
  }

  subscribe(request: unknown, pageId: number): null {
    const { id, path, revision, active } = fieldsOf(request)
    if (!matches(id, /^[a-zA-Z0-9-]{1,80}$/) || typeof active !== 'boolean') throw invalidInput('无效头像订阅。')
    const { watch } = this.avatarsOf(revision)
    const avatarPath = normalizeAvatarPath(path)
    // The colon ends the page's number: releasing page 1 drops 1:a and leaves 12:a.
    const key = `${pageId}:${id}`
    if (active) watch.subscribe(key, avatarPath)
    else watch.unsubscribe(other => other === key)
    return null
  }

  releaseOwner(pageId: number): void {
    // find rather than current, as letting go of a page shouldn't open a cache.
    this.avatars.find()?.watch.unsubscribe(key => key.startsWith(`${pageId}:`))
  }

  invalidateSelf(): void {
    this.avatars.find()?.invalidateSelf()
  }

  wake(): void {
    this.avatars.find()?.watch.wake()
  }

  /** Ends all that belongs to the present account. The next read or subscription begins anew. */
  close(): Promise<void> {
    return this.avatars.close()
  }

  private avatarsOf(revision: unknown): AccountAvatars {
    // Tested before current, which would otherwise open the avatars of the new account for a
    // request made under the old one.
    if (revision !== this.dependencies.account.generation) throw standardError('SESSION_CHANGED')
    return this.avatars.current()
  }
}
