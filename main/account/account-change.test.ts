/*
 * Injects a change of account at one wait of a piece of work, and moves it one wait further per
 * round until the work ends before the change is reached. A scene routes network, drafts and
 * namespace lookups through one counting `wait`, and notes what happens after the change as a
 * leak. Each round needs a fresh scene, since the change uses up its session and its counters.
 * After a change there must be no leaks, and the account must be exactly as the change left it.
 */
import { describe, expect, onTestFinished, test } from 'vitest'
import { normalizeNotificationPreferences } from '../../common/settings/index.ts'
import { systemClock } from '../../lib/pure/clock.ts'
import {
  anna,
  aSignedInAccount,
  boris,
  hex32,
  MemoryDrafts,
  origin,
  ownTheClock,
  type TestAccount,
  tokenOf,
} from './account.fixture.ts'
import type { AccountDrafts } from './account-drafts.ts'
import { BusinessChangeFeed } from './changes/business-change-feed.ts'
import { aChange, aPage } from './changes/change-page.fixture.ts'
import { BillingNoticeClaimer } from './notifiers/billing-notice-claimer.ts'
import { aMessage, aNotifier, direct, messageId, messenger } from './notifiers/notifiers.fixture.ts'
import { type Operation, operationNames, operations } from './operations.fixture.ts'
import { json, ScriptedService } from './scripted-service.fixture.ts'

// Every operation of Anna's is run again and again, and her account ends at its first wait, then at its second, and so
// on. The service here is the worst case: it answers even when the request has been aborted.

const changes = {
  /** A new generation. */
  async 'Boris signs in'({ account }: TestAccount) {
    await account.signIn(async () => tokenOf(boris))
  },
  /** The same generation, without its token. */
  async 'the service disowns the token'({ account, service }: TestAccount) {
    service.once('GET /api/auth/me', () => json(401))
    // A rejection is of no interest here; the state that the check leaves behind is compared after
    // the round.
    await account.requireSession().catch(() => {})
  },
}

type Change = keyof typeof changes
type Scene = Awaited<ReturnType<typeof aScene>>

/**
 * Signing in also passes through `wait`, but before the caller arms the scene, so those waits
 * neither count nor trigger the change.
 */
async function aScene(changeAt: number, change: Change) {
  const service = new ScriptedService()
  // `waits` counts only while armed. Between disarming and `hasChanged` the change itself is under
  // way.
  const progress = { waits: 0, isArmed: false, hasChanged: false }
  /** Whatever was sent, stored, shown or answered after the change. */
  const leaks: string[] = []
  // Earlier events are legitimate, including the requests that the change itself makes.
  const note = (what: string) => {
    if (progress.hasChanged) leaks.push(what)
  }

  async function wait(isSessionCheck = false): Promise<void> {
    // A second check would only join the one that is waiting here.
    if (!progress.isArmed || (isSessionCheck && change !== 'Boris signs in')) return
    // Compares the index before counting on: with `changeAt` 2, waits 0 and 1 pass and the third
    // one makes the change, which holds up its caller until the change is complete.
    if (progress.waits++ !== changeAt) return
    // Disarmed first, because the change sends requests through this same function, and they must
    // not count or start another change.
    progress.isArmed = false
    // `scene` is assigned further down. It can be read here because nothing is armed until
    // `aScene` has returned.
    await changes[change](scene)
    progress.hasChanged = true
  }

  // Gives an answer that is read to its end four waits: before the response, before its first
  // byte, before the rest and before the close. A change can thus also fall into the middle of a
  // body.
  async function slowFetch(url: string, init: RequestInit): Promise<Response> {
    note(`sent ${url}`)
    const waitHere = () => wait(url.endsWith('/auth/me'))
    const response = await service.fetch(url, init)
    const bytes = new Uint8Array(await response.arrayBuffer())
    const chunks = [bytes.subarray(0, 1), bytes.subarray(1)]
    await waitHere()
    const pull = async (controller: ReadableStreamDefaultController) => {
      await waitHere()
      if (chunks.length > 0) controller.enqueue(chunks.shift())
      else controller.close()
    }
    // `response` serves as the init and passes on its status and headers. With a high-water mark
    // of 0, `pull` runs only when somebody reads, so no wait is counted for a body that is left
    // alone.
    return new Response(new ReadableStream({ pull }, { highWaterMark: 0 }), response)
  }

  // Notes before waiting: a step that began before the change is no leak, one that begins after it
  // is.
  async function slowly<T>(what: string, result?: T) {
    note(what)
    await wait()
    return result as T
  }

  const memory = new MemoryDrafts()
  // The store has already acted when the wait comes, so the change falls between a finished read
  // or write and its answer.
  const drafts: AccountDrafts = { action: async request => slowly(request.kind, await memory.action(request)) }
  const made = await aSignedInAccount({ network: { fetch: slowFetch } })
  const { accountNamespace } = made.store
  // Replaced only after Anna has signed in. It waits as part of a session check, so it counts only
  // when Boris signs in.
  made.store.accountNamespace = identity => wait(true).then(() => accountNamespace(identity))
  const scene = { ...made, service, drafts, progress, leaks, note, slowly }
  return scene
}

/** `play` returns whether the work came to its end, which it must when nothing changes. */
async function changeAtEveryWait(change: Change, play: (scene: Scene) => Promise<boolean>): Promise<void> {
  // Needs no upper bound: work with a finite number of waits ends at some point before wait
  // `changeAt`, and that round returns.
  for (let changeAt = 0; ; changeAt++) {
    const scene = await aScene(changeAt, change)
    scene.progress.isArmed = true
    const isDone = await play(scene)
    // The undisturbed round must finish its work. `changeAt > 0` demands that at least one earlier
    // round had its change, so work without any wait can't pass unnoticed.
    if (!scene.progress.hasChanged) return expect([isDone, changeAt > 0]).toEqual([true, true])

    expect(scene.leaks, `after wait ${changeAt}`).toEqual([])
    const { status, nickname } = scene.account.state()
    // Late work of Anna's may neither overwrite nor clear what Boris has stored, nor bring back a
    // token that was disowned.
    expect([status, nickname, scene.store.held]).toEqual(
      change === 'Boris signs in'
        ? ['signed-in', '用户2', { origin, token: tokenOf(boris) }]
        : ['signed-out', undefined, undefined],
    )
  }
}

describe.each(Object.keys(changes) as Change[])('when %s', change => {
  test.each(operationNames)('%s ends with SESSION_CHANGED', name => {
    const pass = ownTheClock()
    const operation: Operation = operations[name]
    return changeAtEveryWait(change, async scene => {
      // Old enough for every operation to begin with a session check.
      await pass(30_000)
      scene.service.on(operation.sends, () => operation.answer)
      try {
        await operation.run(scene, () => scene.slowly('consumed'))
        // Returning a result after the change is a leak as well: the operation has to reject.
        scene.note('answered')
        return true
      } catch (error) {
        // In a round without a change, even this failure fails the test, through the `false` that
        // follows.
        expect(error).toMatchObject({ code: 'SESSION_CHANGED' })
        return false
      }
    })
  })

  test('the change feed falls silent', () => {
    const pass = ownTheClock()
    return changeAtEveryWait(change, async scene => {
      // Only the drive's poll gets anywhere, so that no second one runs on while the account is changing.
      scene.service.on('GET /api/v1/collaboration/changes', () => new Promise(() => {}))
      scene.service.on('GET /api/v1/drive/changes', () => aPage({ items: [aChange()] }))
      let published = 0
      const emit = () => scene.slowly<void>(`published ${++published}`)
      const feed = new BusinessChangeFeed({ ...scene, apply: () => scene.slowly('applied'), emit })
      // Each round has its own feed, and all of them stay open until the test ends.
      onTestFinished(() => feed.close())
      feed.reconcile()
      await pass(200)
      // Two more minutes give a poll that has survived the change the time to show up as a leak.
      if (scene.progress.hasChanged) await pass(120_000)
      return published === 2
    })
  })

  test('no message is announced', () => {
    const pass = ownTheClock()
    return changeAtEveryWait(change, async scene => {
      const { receive, output } = aNotifier(scene, scene.drafts, () => scene.slowly('read the settings'))
      output.show.mockImplementation(() => scene.note('shown'))
      output.unread.mockImplementation(() => scene.note('counted'))
      await receive([aMessage(1)])
      // A minute is left for announcements that are delayed rather than dropped.
      await pass(60_000)
      return output.show.mock.calls.length === 1
    })
  })

  test('no conversation is opened from a notice', () =>
    changeAtEveryWait(change, async scene => {
      const { notifier } = aNotifier(scene, new MemoryDrafts())
      const friend = { thread_id: direct.id, friendship_id: `friendship_${hex32}`, peer_principal_id: 'friend' }
      scene.service.on(`${messenger}direct-conversations`, () => ({ items: [friend] }))
      notifier.reconcile()
      const notice = { revision: scene.account.generation, conversation: direct, messageId: messageId(1), title: '' }
      // Rejecting is as good as returning nothing: either way no conversation opens.
      const opened = await notifier.resolve(notice).catch(() => undefined)
      if (opened) scene.note('opened')
      return opened !== undefined
    }))

  test('no bill is announced', () => {
    const pass = ownTheClock()
    return changeAtEveryWait(change, async scene => {
      scene.service.on('POST /api/cloud', () => ({ items: [{ message: '余额不足', created_at: Date.now() / 1000 }] }))
      const shown: unknown[] = []
      new BillingNoticeClaimer({
        ...scene,
        clock: systemClock,
        preferences: () => scene.slowly('read the settings', normalizeNotificationPreferences()),
        supported: () => true,
        // `note` returns nothing, so `undefined` is pushed; only the length of `shown` matters.
        show: () => shown.push(scene.note('shown')),
      }).reconcile()
      await pass(1000)
      return shown.length === 1
    })
  })
})

// Unlike the operations above, these may succeed or fail once they are overtaken. What counts is
// that they leak nothing and that Boris's name and token remain; only the undisturbed round must
// succeed.
test.each<[string, (scene: Scene) => Promise<unknown>]>([
  ['a session check', scene => scene.account.requireSession()],
  ['a restore', scene => scene.account.restore()],
  ['a sign-in', scene => scene.signInDesk.login(anna)],
  ['a sign-out', scene => scene.account.logout()],
])('%s of Anna’s that ends after Boris has signed in leaves his session alone', (_, run) =>
  changeAtEveryWait('Boris signs in', scene =>
    run(scene).then(
      () => true,
      () => false,
    ),
  ),
)
