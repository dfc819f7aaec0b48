/*
 * Sets up a signed-in sharer for tests: a real `ShareService` against locally started services,
 * with the store, the clock, the open conversation and the save dialog under the test's control.
 * Those controls sit in `world`, outside the launched service, so they can be changed while work
 * is running and they survive a restart. Store operations and service requests pass through
 * `world.around`, where a test can delay them, fail them or record them by name. The usual path is
 * to make a source, wrap it with `draftOf`, pass it to `share` and look at the row or at the cards
 * that arrived.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { BusinessRequest } from '../../common/account/index.ts'
import { type DisplayItem, defaultConversationState } from '../../common/conversation/index.ts'
import type { DraftFile, DraftRequest } from '../../common/drafts/index.ts'
import { DesktopError } from '../../common/errors/index.ts'
import type { ShareAction, ShareAnswers, ShareDraft, ShareRecipient, ShareSource } from '../../common/sharing/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { aShareDraft } from '../../tests/support/samples/share-draft.ts'
import { sampleFiles, TestMessenger } from '../../tests/support/services/messenger.ts'
import { type ServiceOptions, startServices } from '../../tests/support/services.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { anAccount } from '../account/account.fixture.ts'
import { dataUrlOf, ProjectFiles } from '../files/index.ts'
import type { ShareRequests } from './share-call.ts'
import { ShareService } from './share-service.ts'
import type { SessionView } from './sources/session-view.ts'
import type { ShareDrafts } from './stored-list.ts'

export const gel = sampleFiles.gelPicture('gel.png', 1, [24, 16])
/**
 * The same bytes as `gel`, so a test can compare what was sent with the file itself.
 */
export const gelUrl = dataUrlOf('image/png', gel.bytes)

/**
 * `more` is spread last, so it can also replace the status or the text.
 */
export const anItem = (id: string, type: string, text = '', more: Partial<DisplayItem> = {}): DisplayItem => ({
  id,
  type,
  text,
  status: 'completed',
  ...more,
})

/**
 * With `show` false it stands for a picture that the agent looked at without presenting it.
 */
export const aFigure = (id: string, show = true) =>
  anItem(id, 'imageView', '', { imageView: { path: '/home/lin/gel.png', name: 'gel.png', show } })

/** An open session `s` whose turns have all ended. */
export function aView(items: DisplayItem[], name = '生长曲线'): SessionView {
  // The turn is the part of an id before the colon: `t1:1` and `t1:2` together give one entry
  // `t1`. An id without a colon is a turn of its own.
  const turnTimings = Object.fromEntries(items.map(({ id }) => [id.split(':')[0], { status: 'completed' as const }]))
  return {
    sessionId: 's',
    hasMoreHistory: false,
    state: { ...defaultConversationState(), threadId: 'thread', status: 'completed', items, turnTimings },
    sessions: [{ id: 's', name, projectId: 'p' }],
    projects: [{ id: 'p', name: '氧化应激' }],
  }
}

/** Holds JSON texts, as the drafts store does, and outlasts the service that writes to it. */
export class MemoryShareStore {
  /**
   * Kept as text, so each read gives a fresh value and a change to an object after its write
   * doesn't reach the store.
   */
  readonly texts = new Map<string, string>()
  readonly files = new Map<string, DraftFile>()

  /**
   * A key that was never written reads as `null`, and a file that isn't held as `undefined`.
   * Writing and discarding fall through to the `null` further down.
   */
  run(request: DraftRequest): unknown {
    if (request.kind === 'read') return JSON.parse(this.texts.get(request.key) ?? 'null')
    if (request.kind === 'write') this.texts.set(request.key, JSON.stringify(request.value))
    if (request.kind === 'discard-file') this.files.delete(request.value.__vrdFileRef)
    if (request.kind === 'read-file') return this.files.get(request.value.__vrdFileRef)
    if (request.kind !== 'stage-file') return null
    const id = newId()
    this.files.set(id, { ...request.value, bytes: Buffer.from(request.value.bytes) })
    return { __vrdFileRef: id }
  }
}

/** Stands around every store operation and every request. Its name is like `write share-outbox` or `POST shares`. */
export type Around = <T>(name: string, work: () => Promise<T>) => Promise<T>

/**
 * It's a `DesktopError`, so `sentenceOf` passes its text on instead of using the fallback.
 */
export const connectionLost = () => new DesktopError('NETWORK_UNAVAILABLE', '连接暂时中断，请重试。')

export type Sharer = Awaited<ReturnType<typeof aSharer>>

/** The trial account with a friend, a group, a project `p` and a session `s`, against the local services. */
export async function aSharer(options?: ServiceOptions) {
  const services = await startServices(options)
  const messenger = new TestMessenger(services)
  const { trial } = services
  const made = anAccount({ service: { environment: 'develop', origin: services.origin }, network: undefined })
  // The sign-in has to come before the first share, as calls are made out in the name of this
  // account.
  await made.signInDesk.login({ phone: trial.phone, password: trial.password })
  const friend = services.addAccount({ nickname: '周远' })
  const group = messenger.group('课题组', trial, friend)
  const recipients: ShareRecipient[] = [
    { kind: 'friend', id: messenger.befriend(trial, friend) },
    { kind: 'group', id: group.id },
  ]
  const root = await temporaryFolder()
  // The project id is ignored: whichever is asked for, the root is this folder.
  const projectFiles = new ProjectFiles({ readProject: () => ({ roots: [{ path: root }] }) })
  // Read at the moment of each use. Raising `aheadMs` moves the service's clock at once, and an
  // undefined `savePath` plays a cancelled dialog.
  const world = {
    store: new MemoryShareStore(),
    around: ((_name, work) => work()) as Around,
    view: aView([anItem('t1:1', 'userMessage', '画一张图'), anItem('t1:2', 'agentMessage', '画好了')]),
    /** Raised to play a new sign-in. */
    revision: 1,
    aheadMs: 0,
    savePath: undefined as string | undefined,
    proposedNames: [] as string[],
  }
  // The key is the real account's, but the revision comes from `world`, so a test can play a new
  // sign-in without signing in again.
  const account = {
    accountKey: () => made.account.accountKey(),
    findAccountKey: () => made.account.findAccountKey(),
    state: () => ({ ...made.account.state(), revision: world.revision }),
  }

  /** A process of its own: once it is killed, nothing that it does reaches the store or the services. */
  function launch() {
    const life = { isKilled: false }
    // Checked on both sides. Work that was under way at the kill keeps its effect, and only its
    // answer is lost, as when a process dies between sending a request and hearing back.
    const alive: Around = async (name, work) => {
      if (life.isKilled) throw new Error('killed')
      const result = await world.around(name, work)
      if (life.isKilled) throw new Error('killed')
      return result
    }
    const through =
      (way: keyof ShareRequests) =>
      ({ revision: _, ...request }: BusinessRequest) =>
        alive(`${request.method} ${request.path.replace('/v1/collaboration/', '')}`, () =>
          made.businessRequests[way](request),
        )
    const action = (request: DraftRequest) =>
      alive(`${request.kind} ${request.key}`, async () => world.store.run(request))
    const service = new ShareService({
      account,
      projectFiles,
      businessRequests: { sharingRequest: through('sharingRequest'), businessRequest: through('businessRequest') },
      drafts: { action } as ShareDrafts,
      clock: { now: () => Date.now() + world.aheadMs },
      // The same conversation for whichever session is asked for, as `inspect` gives the same
      // picture for each item.
      view: async () => world.view,
      inspect: async () => ({ name: 'gel.png', dataURL: gelUrl }),
      async askWhereToSave(name) {
        world.proposedNames.push(name)
        return world.savePath
      },
    })
    return { life, service }
  }

  // Looked up anew by `ask` and `settled`, so after `restart` they reach the new service.
  let running = launch()
  // The revision is added here, at the time of asking. The cast narrows the answer to the one that
  // belongs to the action's kind.
  const ask = <Action extends ShareAction>(action: Action) =>
    running.service.action({ ...action, revision: world.revision }) as Promise<unknown> as Promise<
      ShareAnswers[Action['kind']]
    >
  // `given` comes last and can replace the recipients or the revision.
  const draftOf = (source: ShareSource, given: Partial<ShareDraft> = {}) =>
    aShareDraft(source, { accountRevision: String(world.revision), recipients, ...given })
  const jobOf = async (id: string) => (await ask({ kind: 'jobs' })).jobs.find(job => job.id === id)
  const settled = () => running.service.flush()

  return {
    services,
    messenger,
    trial,
    friend,
    group,
    recipients,
    root,
    world,
    account,
    ask,
    draftOf,
    jobOf,
    settled,
    businessRequests: made.businessRequests,
    // The old process is killed first and not awaited. What it still tries fails with `killed`,
    // while the new one starts from the same store.
    restart() {
      running.life.isKilled = true
      running = launch()
    },
    /** Confirms the dialog, and returns the share's row when its run has ended. */
    async share(source: ShareSource, given?: Partial<ShareDraft>) {
      // `enqueue` may answer before anything is sent, so the row is read only after the queues are
      // idle. It may be the row of a failed share.
      const draft = draftOf(source, given)
      await ask({ kind: 'enqueue', draft })
      await settled()
      return jobOf(draft.id)
    },
    async writeFiles(files: Record<string, string | Uint8Array>) {
      for (const [path, content] of Object.entries(files)) {
        // Paths are relative to the project's root, and missing folders are made on the way.
        await mkdir(dirname(join(root, path)), { recursive: true })
        await writeFile(join(root, path), content)
      }
    },
    // It sends no `requestId`, so it can't be called off and goes straight to the source queue.
    fileSource: async (path: string, hidden = false) =>
      (await ask({ kind: 'file-source', target: { projectId: 'p', path, hidden } })).source,
    /** The deliveries behind the cards in the conversation with someone, the oldest first. */
    cardsFrom(person: { id: number } = friend): string[] {
      // Reads as the trial account. Messages without a delivery drop out: ids `undefined, d1` give
      // `['d1']`.
      const reader = messenger.member(messenger.direct(trial, person), trial)
      return services.office.messenger.messages.after(reader, 0, 10_000).flatMap(({ deliveryId }) => deliveryId ?? [])
    },
  }
}
