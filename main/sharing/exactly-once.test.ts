/*
 * Shows that a share reaches each recipient exactly once, however the work is interrupted. A table
 * of share kinds is crossed with a table of mishaps, and `atEveryStep` runs the same trial again
 * and again, striking one step later each time. `watch` takes a baseline before a trial, because
 * the services and their chats live on from one round to the next while the local store is
 * replaced. Further tests cover a changed account, a cancelled share and the saving of a received
 * folder.
 */
import { describe, expect, test } from 'vitest'
import type { ShareDraft, ShareSource } from '../../common/sharing/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { sampleFiles } from '../../tests/support/services/messenger.ts'
import { aFigure, anItem, aSharer, aView, connectionLost, MemoryShareStore, type Sharer } from './sharing.fixture.ts'

/**
 * One row of the table: how a source comes about, what is changed in the draft, and what must
 * arrive.
 */
interface Kind {
  /** Sets the scene, and returns how the dialog gets its source. */
  arrange(sharer: Sharer): Promise<() => Promise<ShareSource>>
  draft?: Partial<ShareDraft>
  /** What each recipient reads afterwards. */
  texts: string[]
  /** The source's sentence, when the process ended before the share was frozen. */
  lost?: string
}

const title = '结果'
const conversation =
  (...items: ReturnType<typeof anItem>[]): Kind['arrange'] =>
  async ({ world, ask }) => {
    // The question is always in the view, so the items under test form its answer.
    world.view = aView([anItem('t1:1', 'userMessage', '画一张图'), ...items])
    return async () => (await ask({ kind: 'source', sessionId: 's' })).source
  }
const projectPath =
  (path: string): Kind['arrange'] =>
  async ({ writeFiles, fileSource }) => {
    // Both files are written whichever path is shared, so the folder case includes a nested folder
    // and an empty file.
    await writeFiles({ '数据/a.csv': '1,2', '数据/原始/空.txt': '' })
    return () => fileSource(path)
  }
const messages: Kind['arrange'] = async ({ services, messenger, trial, ask }) => {
  const chat = messenger.direct(trial, services.addAccount())
  // One plain sentence and one file, so that sending one by one covers both sorts of message.
  const messageIds = ['引物到了', sampleFiles.textFile('引物.txt', 'ATGC')].map(said =>
    messenger.send(chat, trial, said),
  )
  return async () => (await ask({ kind: 'direct-source', threadId: chat.id, messageIds })).source
}
const driveFolder: Kind['arrange'] = async ({ services, trial, ask }) => {
  const { folders, uploads } = services.office.drive
  const { id } = folders.create(trial.id, { name: '方案' })
  uploads.saveFile(trial.id, { ...sampleFiles.pdf(), parentId: id })
  return async () => (await ask({ kind: 'library-source', objects: [{ kind: 'cloud_folder', id }] })).source
}

/**
 * Expected when a restart came before the share was frozen and its source can no longer be used.
 */
const filesLost = '文件或目录已变化，请关闭并重新确认分享。'
const messagesLost = '转发来源暂不可用，请重新选择。'
const kinds: Record<string, Kind> = {
  'a text answer': { arrange: conversation(anItem('t1:2', 'agentMessage', '好')), texts: [title] },
  'an answer with a figure': { arrange: conversation(aFigure('t1:2')), texts: [title] },
  'a project folder': { arrange: projectPath('数据'), texts: [title], lost: filesLost },
  'an attachment': {
    arrange: projectPath('数据/a.csv'),
    draft: { delivery: 'attachment', note: '请查收' },
    texts: ['a.csv', '请查收'],
    lost: filesLost,
  },
  'a drive folder': { arrange: driveFolder, texts: [title], lost: '资源分享来源暂不可用，请重新选择。' },
  'merged messages': { arrange: messages, texts: [title], lost: messagesLost },
  'messages one by one': {
    arrange: messages,
    draft: { mode: 'individual', note: '请查收' },
    texts: ['引物到了', '引物.txt', '请查收'],
    lost: messagesLost,
  },
}

/**
 * Step names begin with a method and a path for requests, or with the kind of write for the local
 * store.
 */
const isRequest = (name: string) => /^(GET|POST) /.test(name)
const isWrite = (name: string) => /^(write|stage-file) /.test(name)

/**
 * A mishap strikes after the step has taken effect but before the caller learns of it. That is the
 * moment when a careless repeat would do the work twice.
 */
interface Mishap {
  strikesAt(name: string): boolean
  /** Called when the step's work is done, before its result is back. */
  strike(sharer: Sharer): void | Promise<void>
}

const mishaps: Record<string, Mishap> = {
  'the process ends after a write': { strikesAt: isWrite, strike: sharer => sharer.restart() },
  'the process ends before an answer': { strikesAt: isRequest, strike: sharer => sharer.restart() },
  'the services die with an answer': {
    // Limited to POST, where stopping the services tests whether they remember work they have
    // already done.
    strikesAt: name => name.startsWith('POST'),
    async strike({ services }) {
      await services.stop()
      await services.resume()
      // The services are back by now, but the caller still sees a broken connection and can't tell
      // whether its request counted.
      throw connectionLost()
    },
  },
  'an answer is lost': {
    strikesAt: isRequest,
    strike() {
      throw connectionLost()
    },
  },
}

/** Lets the mishap strike at its first step, then at its second, and so on, until a trial gets through unharmed. */
async function atEveryStep(sharer: Sharer, mishap: Mishap, trial: (arm: () => void, later: string[]) => Promise<void>) {
  const { world } = sharer
  // `seen` counts matching steps. If a trial has three, rounds 0, 1 and 2 are struck; round 3 sees
  // three and is unharmed, and then 3 >= 4 ends the loop.
  for (let step = 0, seen = 0; seen >= step; step++) {
    const later: string[] = []
    seen = 0
    // Each round starts with an empty store and a new process, and nothing strikes until the trial
    // calls `arm`, so its preparation isn't counted.
    world.store = new MemoryShareStore()
    world.around = (_name, work) => work()
    sharer.restart()
    const arm = () => {
      world.around = async (name, work) => {
        // Noted before the work starts, so a step already running at the strike is left out. The
        // counter goes up before `strike` is called, so steps begun during the strike are
        // included.
        if (seen > step) later.push(name)
        const result = await work()
        if (mishap.strikesAt(name) && seen++ === step) await mishap.strike(sharer)
        return result
      }
    }
    await trial(arm, later)
    // Without this a mishap that matches no step would pass after one harmless round.
    if (step === 0) expect(seen).toBeGreaterThan(0)
  }
}

/** From now on: what the services have made, and what has reached the friend and the group. */
function watch({ services, messenger, trial, friend, group }: Sharer) {
  // Both chats are read as the friend, who is a recipient directly and also a reader of the group.
  const texts = () => [messenger.direct(trial, friend), group].map(chat => messenger.texts(chat, friend))
  const effectsBefore = services.effects().length
  const textsBefore = texts()
  return {
    count: (name: string) =>
      services
        .effects()
        .slice(effectsBefore)
        .filter(effect => effect.name === name).length,
    // Cuts off as many texts as each chat held at the baseline, leaving those of this trial in
    // order.
    texts: () => texts().map((all, index) => all.slice(textsBefore[index]?.length)),
  }
}

describe.each(Object.entries(kinds))('%s', (_name, kind) => {
  async function aDialog() {
    const sharer = await aSharer()
    const open = await kind.arrange(sharer)
    // The source is fetched when `confirm` is called, so each round makes its own draft from the
    // same scene.
    return { sharer, open, confirm: async () => sharer.draftOf(await open(), { title, ...kind.draft }) }
  }

  async function enqueue({ ask, settled }: Sharer, draft: ShareDraft): Promise<void> {
    // The process that was asked may be the one that ends.
    await ask({ kind: 'enqueue', draft }).catch(() => {})
    // The request may have failed while the queue still works, so the outcome is read after it has
    // come to rest.
    await settled()
  }

  // Enqueues under a mishap, resumes once, and then looks at what arrived and at what the services
  // made.
  test.each(Object.entries(mishaps))('reaches each recipient once when %s', async (_mishap, mishap) => {
    const { sharer, open, confirm } = await aDialog()
    const { ask, jobOf, settled } = sharer
    await atEveryStep(sharer, mishap, async arm => {
      const draft = await confirm()
      const seen = watch(sharer)
      arm()
      await enqueue(sharer, draft)
      // A mishap may pause a share but must neither lose its job nor leave it in another state.
      expect((await jobOf(draft.id))?.status).toMatch(/paused|completed/)
      await ask({ kind: 'enqueue-resume', id: draft.id })
      await settled()
      const job = await jobOf(draft.id)
      // The source was lost before freezing, so resuming can't help. Both targets must name the
      // reason, and the user cancels and shares anew; the totals below still allow one arrival
      // each.
      if (job?.status !== 'completed') {
        expect(job?.targets.map(({ error }) => error)).toEqual([kind.lost, kind.lost])
        expect((await ask({ kind: 'cancel', id: draft.id })).job.status).toBe('cancelled')
        expect((await sharer.share(await open(), { title, ...kind.draft }))?.status).toBe('completed')
      }
      expect(seen.texts()).toEqual([kind.texts, kind.texts])
      const made = ['share-snapshot.created', 'share-delivery.created', 'forward-batch.created'].map(seen.count)
      // Individual messages make one batch for each of the two recipients. Otherwise one snapshot
      // serves two deliveries.
      expect(made).toEqual(draft.mode === 'individual' ? [0, 0, 2] : [1, 2, 0])
    })
  })

  test('sends and stores nothing more once the account has changed, at any wait', async () => {
    const { sharer, confirm } = await aDialog()
    // Raising the revision stands for another sign-in, and it strikes at steps of every name, not
    // just requests and writes.
    const signInAnew: Mishap = { strikesAt: () => true, strike: ({ world }) => void world.revision++ }
    await atEveryStep(sharer, signInAnew, async (arm, later) => {
      const draft = await confirm()
      arm()
      await enqueue(sharer, draft)
      // Steps of other names may still follow, but no request or write may begin.
      expect(later.filter(name => isRequest(name) || isWrite(name))).toEqual([])
    })
  })

  test('delivers nothing more once it is cancelled, at any wait', async () => {
    const { sharer, confirm } = await aDialog()
    let id = ''
    let cancelling: Promise<unknown> | undefined
    const cancel: Mishap = {
      strikesAt: name => isRequest(name) || isWrite(name),
      strike({ ask }) {
        // The promise is kept and not awaited here, so the struck step returns its result while
        // the cancellation is under way.
        cancelling = ask({ kind: 'cancel', id })
      },
    }
    await atEveryStep(sharer, cancel, async (arm, later) => {
      const draft = await confirm()
      id = draft.id
      cancelling = undefined
      arm()
      await enqueue(sharer, draft)
      // The last round is never struck, so it has no cancellation to check.
      if (!cancelling) return
      await cancelling
      await sharer.ask({ kind: 'enqueue-resume', id })
      await sharer.settled()
      // Resuming must not revive the share. Other requests may follow, but none that publishes a
      // share or forwards the next message.
      expect(later.filter(name => /^POST (shares\/\w+\/publish|direct-forward-batches\/\w+\/next)/.test(name))).toEqual(
        [],
      )
      // A cancellation that comes after the last delivery finds the share completed.
      expect((await sharer.jobOf(id))?.status).toMatch(/cancelled|completed/)
    })
  })
})

// Start and resume carry the same id throughout, which is what lets a repeat find the copy already
// begun.
test.each(Object.entries(mishaps))('a received folder is saved once when %s', async (_name, mishap) => {
  const sharer = await aSharer({ samples: ['sharing'] })
  const { services, ask, trial } = sharer
  const colleague = services.office.accounts.findByPhone('13800000099')
  const [, , deliveryId = ''] = sharer.cardsFrom(colleague)
  await atEveryStep(sharer, mishap, async arm => {
    const id = newId()
    const seen = watch(sharer)
    async function save() {
      let { copy } = await ask({ kind: 'copy-start', id, deliveryId, title })
      // A pause without an error is just unfinished work, so it is resumed; one with an error ends
      // the loop.
      while (copy.status === 'paused' && !copy.error) ({ copy } = await ask({ kind: 'copy-resume', id }))
      return copy
    }
    arm()
    await save().catch(() => {})
    // The first attempt may fail under the mishap. The second repeats it whole and must finish.
    const { status, folderId } = await save()
    expect(status).toBe('completed')
    // One copy holding two folders and three files; a repeated step would raise one of these
    // counts.
    expect(['library-copy.created', 'drive-folder.created', 'drive-upload.completed'].map(seen.count)).toEqual([
      1, 2, 3,
    ])
    expect(services.office.drive.nodes.read(String(folderId))).toMatchObject({ ownerId: trial.id, parentId: null })
  })
})
