/*
 * Answers queries about research groups and carries writes through stored drafts. A query goes
 * directly to the service, and its reply is checked by a schema. A write takes two calls: `draft`
 * stores the words and returns a key, and `send` needs that key to post them. Drafts and sends run
 * through one queue, since each reads and rewrites the whole file and would otherwise undo
 * another's change.
 */
import { join } from 'node:path'
import type {
  ResearchGroupDraft,
  ResearchGroupReceipt,
  ResearchGroupTarget,
} from '../../../common/collaboration/index.ts'
import { accountChangedMessage, DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import type { AccountClient, AccountServices } from '../../account/index.ts'
import { answerByKind } from '../../core/index.ts'
import { conforming, prefixedId, record } from './contract.ts'
import { draftNameOf, editedDraft, emptyDraft, maxDrafts, parseTarget, planSend } from './draft-rules.ts'
import { DraftsFile } from './drafts-file.ts'
import { groupQueries } from './queries.ts'

interface ResearchGroupsDependencies {
  account: Pick<AccountClient, 'accountKey' | 'findAccountKey' | 'requireSession'>
  requests: Pick<AccountServices['collaborationRequests'], 'collaborationRequest'>
  folder: string
  sealer: Sealer
}

/**
 * Research groups for a caller of the bridge: checked, reduced reads, and writes from sealed drafts whose key is kept
 * until the service confirms it. The messenger's own pages don't come this way.
 */
export class ResearchGroupsClient {
  private readonly queue = new SerialQueue()

  constructor(private readonly dependencies: ResearchGroupsDependencies) {}

  async query(request: unknown) {
    const { requests } = this.dependencies
    const queries = groupQueries(async (path, schema) => conforming(schema, await requests.collaborationRequest(path)))
    return answerByKind(conforming(record, request), queries, () => invalidInput('不支持的协作操作。'))
  }

  /** Reading stores an empty draft, so that its key is the one that a send will find. */
  async draft(request: unknown): Promise<ResearchGroupDraft> {
    const { target: given, save } = conforming(record, request)
    const target = parseTarget(given)
    const name = draftNameOf(target)
    // Only a missing `save` means reading. A null one goes on to `editedDraft` and is checked
    // there.
    const isRead = save === undefined
    return this.withDraftsFile({ needsSession: isRead }, async file => {
      const drafts = await file.read()
      const current = drafts[name] ?? emptyDraft()
      const draft = isRead ? current : editedDraft(target, current, save)
      // The limit concerns new names only: with 128 drafts stored, each of them can still be read
      // and edited.
      if (!drafts[name] && Object.keys(drafts).length >= maxDrafts) {
        throw new DesktopError('DRAFT_LIMIT', '草稿数量已达上限。')
      }
      await file.write({ ...drafts, [name]: draft })
      return draft
    })
  }

  async send(request: unknown): Promise<ResearchGroupReceipt> {
    const { target: given, key } = conforming(record, request)
    const target = parseTarget(given)
    const name = draftNameOf(target)
    return this.withDraftsFile({ needsSession: true }, async file => {
      const drafts = await file.read()
      const sent = drafts[name]
      // A pending draft passes when the key matches, which is how an unconfirmed send is repeated.
      if (!sent || sent.key !== key || !sent.body.trim()) {
        throw new DesktopError('DRAFT_CHANGED', '草稿已变化或为空，请重新查看后提交。')
      }
      // The mark has to be on disk before the post. If the program ended in between without it,
      // the draft could be edited, get a new key and arrive twice.
      await file.write({ ...drafts, [name]: { ...sent, pending: true } })
      const id = await file.fence.after(this.post(target, sent))
      const draft = emptyDraft()
      // `drafts` is still current, because no other job of this queue has run since it was read.
      // Its spread brings back the unmarked entry, which the empty draft then replaces.
      await file.write({ ...drafts, [name]: draft })
      return { id, draft }
    })
  }

  /**
   * Queries don't pass through the queue, so they are not waited for.
   */
  flush(): Promise<void> {
    return this.queue.idle()
  }

  private async post(target: ResearchGroupTarget, draft: ResearchGroupDraft): Promise<string> {
    const { path, body, makes } = planSend(target, draft)
    try {
      const reply = await this.dependencies.requests.collaborationRequest(path, 'POST', body, draft.key)
      return conforming(prefixedId(makes), conforming(record, reply)[`${makes}_id`])
    } catch (cause) {
      // A reply of the wrong shape is already a `DesktopError` from `conforming` and keeps its
      // code. Whatever is thrown here, `send` stops before clearing the draft, which stays pending
      // with its key.
      if (cause instanceof DesktopError) throw cause
      const text = '提交结果尚未确认。原文和请求身份已保留，请稍后点击重试确认。'
      throw new DesktopError('SEND_UNCERTAIN', text, undefined, { cause })
    }
  }

  /** The account is taken now, so that what waits in the queue can never reach the next one's drafts. */
  private withDraftsFile<T>(
    { needsSession }: { needsSession: boolean },
    job: (file: DraftsFile) => Promise<T>,
  ): Promise<T> {
    const { account, folder, sealer } = this.dependencies
    const fence = new Fence(() => [account.findAccountKey()], 'SESSION_CHANGED', accountChangedMessage)
    return this.queue.run(async () => {
      if (needsSession) await account.requireSession()
      // The account may have changed while the job waited or the session was being checked.
      // Nothing is awaited between this check and `accountKey()`, so the file name belongs to the
      // account that the fence holds.
      fence.check()
      return job(new DraftsFile(join(folder, `${account.accountKey()}.encrypted`), sealer, fence))
    })
  }
}
