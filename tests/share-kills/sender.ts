/*
 * Operates a running application through its page, first by its controls and then by its bridge.
 * `start` must come first: it signs in, lays a picture into a project, has the scripted model show
 * it and answer, and keeps the ids that later requests need. The source methods name a file, an
 * answer or the conversation as something to share, and `draftOf` makes a draft of it. Requests
 * about sharing pass through `ask`, which adds the account's current revision.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ShareAction, ShareAnswers, ShareDraft, ShareSource } from '../../common/sharing/index.ts'
import { Colleague, until } from '../support/journeys/colleague.ts'
import { choosePath } from '../support/person.ts'
import { aShareDraft } from '../support/samples/share-draft.ts'
import { sampleFiles } from '../support/services/messenger.ts'
import { steps, type TestAccount, type TestServices } from '../support/services.ts'

/** Somebody whose real application has a project and a finished task, and who shares through its bridge. */
export class Sender {
  projectId = ''
  sessionId = ''

  private constructor(
    readonly person: Colleague,
    readonly project: string,
  ) {}

  /** In the task, the agent shows a figure and then gives the answer. */
  static async start(services: TestServices, account: TestAccount, answer: string, env?: Record<string, string>) {
    const person = await Colleague.signIn(services, account, env)
    const sender = new Sender(person, join(person.installation.folder, 'project'))
    const { page } = person
    await mkdir(sender.project)
    await writeFile(join(sender.project, 'gel.png'), sampleFiles.gelPicture().bytes)
    // Both steps of the model must be in place before the task is sent below.
    services.model.next([steps.call('view_image', { path: 'gel.png' })], [steps.say(answer)])
    await page.getByRole('textbox', { name: '描述你的科研任务' }).fill('看看胶图')
    await choosePath(page, sender.project, () => page.getByRole('button', { name: '发送任务' }).click())
    // Only after the turn has finished does the snapshot below supply the ids of the project and
    // the session.
    await page.locator('.vrd-turn-timing-finished').waitFor()
    const view = await page.evaluate(() => window.desktop.workbench({ kind: 'snapshot' }))
    if (!view.ok) throw new Error(view.message)
    sender.projectId = view.value.projectId ?? ''
    sender.sessionId = view.value.sessionId ?? ''
    return sender
  }

  revision(): Promise<number> {
    // Yields false until the account is signed in, so a caller right after a restart waits instead
    // of failing.
    return until('the sign-in', async () => {
      const snapshot = await this.person.page.evaluate(() => window.desktop.snapshot())
      return snapshot.ok && snapshot.value.account.status === 'signed-in' && snapshot.value.account.revision
    })
  }

  async ask<Action extends ShareAction>(action: Action): Promise<ShareAnswers[Action['kind']]> {
    // Read for each request, because a restart may lie between two of them. Standing last, it wins
    // over a revision in the action.
    const request = { ...action, revision: await this.revision() }
    // The function runs in the page and cannot see variables from here, so the request travels as
    // an argument.
    const result = await this.person.page.evaluate(sent => window.desktop.share(sent as never), request as unknown)
    if (!result.ok) throw new Error(`${action.kind}: ${result.code} ${result.message}`)
    return result.value as ShareAnswers[Action['kind']]
  }

  async fileSource(path: string): Promise<ShareSource> {
    return (await this.ask({ kind: 'file-source', target: { projectId: this.projectId, path, hidden: false } })).source
  }

  /** The whole conversation has the figure; the answer alone is text. */
  async agentSource(scope: 'conversation' | 'answer'): Promise<ShareSource> {
    const { sessionId, projectId } = this
    const items = await until('the task', async () => {
      const open = { kind: 'sessionOpen', id: sessionId, projectId } as const
      const view = await this.person.page.evaluate(request => window.desktop.workbench(request), open)
      return view.ok && view.value.state?.items.length ? view.value.state.items : undefined
    })
    const lastId = items.at(-1)?.id ?? ''
    // The turn's id is what stands before the first colon of an item's id: `t1:3` gives turn `t1`
    // and item `t1:3`. The last item is taken to be the answer.
    const answer = scope === 'answer' ? { turnId: lastId.split(':')[0] ?? '', itemIds: [lastId] } : undefined
    return (await this.ask({ kind: 'source', sessionId, answer })).source
  }

  async draftOf(source: ShareSource, given: Pick<ShareDraft, 'recipients'> & Partial<ShareDraft>): Promise<ShareDraft> {
    // What is given comes last and so overrides the defaults, even the revision.
    return aShareDraft(source, { accountRevision: String(await this.revision()), ...given })
  }

  /** The share's row, once its run has ended. */
  outcomeOf(id: string) {
    return until('the end of the share', async () => {
      const job = (await this.ask({ kind: 'jobs' })).jobs.find(row => row.id === id)
      // A missing row ends the wait too, since its status is not `running`. The wrapping object
      // tells the caller that there is no such share, where a bare `undefined` would not count as
      // found.
      return job?.status !== 'running' && { job }
    })
  }
}
