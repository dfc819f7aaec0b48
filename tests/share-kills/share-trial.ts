/*
 * Kills the application during shares and saved copies, recovers as a user could, and compares
 * what was created and what arrived. `runTrial` sets up one scene and goes through its kinds of
 * share, with a copy after each round. `shareOnce` and `copyOnce` note the state, start the work,
 * hand it to `killDuring` and then finish it. They must run one after another, because their
 * checks are differences in counts and chats that the whole trial shares.
 */
import assert from 'node:assert/strict'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ShareDraft, ShareRecipient, ShareSource } from '../../common/sharing/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import type { EffectName } from '../../services/effects.ts'
import { seededRandom } from '../support/random.ts'
import { sampleFiles, TestMessenger } from '../support/services/messenger.ts'
import { TestServices } from '../support/services.ts'
import { runTrials } from '../support/trials.ts'
import { Sender } from './sender.ts'

interface Kind {
  /**
   * Called for each confirmation, so a share confirmed a second time gets a newly opened source.
   */
  open(): Promise<ShareSource>
  draft?: Partial<ShareDraft>
  /** What each recipient reads afterwards. */
  texts: string[]
}

/** How a share stood when the application was back, or that it was a saved copy. */
type Outcome = 'unsaved' | 'unfrozen' | 'paused' | 'completed' | 'copy'

type Scene = Awaited<ReturnType<typeof aScene>>

/** With more than 50 shares, an outbox drops the oldest finished ones. */
const killsPerTrial = 25
const title = '结果'
/**
 * `shareOnce` compares its triples of counts in this order.
 */
const counted: EffectName[] = ['share-snapshot.created', 'share-delivery.created', 'forward-batch.created']

/**
 * Kills the real application at a random moment of each share and each saved copy, and goes on as a person would.
 * Throws unless everything is made once and reaches each recipient once.
 */
export function sharesUnderKills(scale: { kills: number; sideBySide: number }): Promise<Outcome[]> {
  return runTrials(scale, runTrial)
}

async function runTrial(seed: number): Promise<Outcome[]> {
  const services = await TestServices.start({ samples: ['sharing'] })
  const sender = await Sender.start(services, services.trial, '条带清楚。')
  try {
    const scene = await aScene(services, sender, seededRandom(seed))
    const outcomes: Outcome[] = []
    while (outcomes.length < killsPerTrial) {
      // There are seven kinds, so every eighth position finds none and stands for a copy. In 25
      // outcomes these are positions 7, 15 and 23, counted from zero.
      const kind = scene.kinds[outcomes.length % (scene.kinds.length + 1)]
      outcomes.push(kind ? await shareOnce(scene, kind) : await copyOnce(scene))
    }
    return outcomes
  } finally {
    // The application leaves before its services close, even when a check has failed.
    await sender.person.leave()
    await services.close()
  }
}

async function aScene(services: TestServices, sender: Sender, random: () => number) {
  const messenger = new TestMessenger(services)
  const { trial } = services
  const friend = services.addAccount()
  const chats = [messenger.direct(trial, friend), messenger.group('课题组', trial, friend)] as const
  const recipients: ShareRecipient[] = [
    { kind: 'friend', id: messenger.befriend(trial, friend) },
    { kind: 'group', id: chats[1].id },
  ]
  /** Counted in requests and not in time, so that the kills spread over the steps on any machine. */
  async function killDuring(work: Promise<unknown>): Promise<void> {
    const requests = () => services.requests(/bootstrap|snapshot|shares|forward|library-cop/).length
    // Aims at 0 to 9 further requests: a draw of 0.35 kills after three. Work that makes fewer is
    // killed once the three seconds are over.
    const last = requests() + Math.floor(random() * 10)
    const giveUpAt = Date.now() + 3000
    // Attached before the waiting starts, because the kill may make `work` reject while nobody
    // awaits it. The failure itself is expected and dropped.
    const ended = work.catch(() => {})
    while (requests() < last && Date.now() < giveUpAt) await sleep(1)
    // Up to 20 ms more, so that kills also fall between two requests.
    await sleep(random() * 20)
    await sender.person.killAndStart()
    await ended
  }
  const kinds = await kindsFor(services, messenger, sender)
  return {
    services,
    messenger,
    sender,
    recipients,
    kinds,
    killDuring,
    texts: () => chats.map(chat => messenger.texts(chat)),
  }
}

async function kindsFor({ trial, office }: TestServices, messenger: TestMessenger, sender: Sender): Promise<Kind[]> {
  await mkdir(join(sender.project, '数据'))
  // Five characters a million times over make five million bytes for each file, so work on this
  // folder takes a while.
  for (const name of ['a.csv', 'b.csv']) await writeFile(join(sender.project, '数据', name), name.repeat(1_000_000))
  const notes = messenger.direct(trial, colleagueOf(office))
  const messageIds = ['引物到了', sampleFiles.pdf('方案.pdf')].map(said => messenger.send(notes, trial, said))
  const messages = async () => (await sender.ask({ kind: 'direct-source', threadId: notes.id, messageIds })).source
  const { id } = office.drive.folders.create(trial.id, { name: '方案' })
  office.drive.uploads.saveFile(trial.id, { ...sampleFiles.pdf(), parentId: id })
  const folder = async () =>
    (await sender.ask({ kind: 'library-source', objects: [{ kind: 'cloud_folder', id }] })).source
  return [
    { open: () => sender.agentSource('answer'), texts: [title] },
    { open: () => sender.agentSource('conversation'), texts: [title] },
    { open: () => sender.fileSource('数据'), texts: [title] },
    {
      open: () => sender.fileSource('gel.png'),
      draft: { delivery: 'attachment', note: '请看' },
      texts: ['gel.png', '请看'],
    },
    { open: folder, texts: [title] },
    { open: messages, texts: [title] },
    { open: messages, draft: { mode: 'individual' }, texts: ['引物到了', '方案.pdf'] },
  ]
}

function colleagueOf(office: TestServices['office']): { id: number } {
  return office.accounts.findByPhone('13800000099') ?? assert.fail('The samples have no colleague')
}

function watchEffects(services: TestServices, names: EffectName[]): () => number[] {
  // Counts are taken at the call and subtracted later, so it has to be called before the work that
  // it watches.
  const before = names.map(name => services.effects(name).length)
  return () => names.map((name, index) => services.effects(name).length - (before[index] ?? 0))
}

async function shareOnce({ services, sender, recipients, killDuring, texts }: Scene, kind: Kind): Promise<Outcome> {
  const confirm = async () => sender.draftOf(await kind.open(), { title, recipients, ...kind.draft })
  const made = watchEffects(services, counted)
  const before = texts()
  // Confirmed before the kill, so the share's id is known even if `enqueue` never answers.
  const draft = await confirm()
  await killDuring(sender.ask({ kind: 'enqueue', draft }))
  const { job: found } = await sender.outcomeOf(draft.id)
  // Resumes whatever row survived, even a completed one, which must not deliver again.
  if (found) await sender.ask({ kind: 'enqueue-resume', id: draft.id })
  const { job } = await sender.outcomeOf(draft.id)
  if (job?.status !== 'completed') {
    if (job) {
      // A share that cannot go on must ask the user to choose or confirm again. It is cancelled
      // before a new draft replaces it, so that only one of them can deliver.
      assert.match(job.targets[0]?.error ?? '', /请重新选择。$|请关闭并重新确认分享。$/)
      await sender.ask({ kind: 'cancel', id: draft.id })
    }
    assert.equal((await sender.ask({ kind: 'send', draft: await confirm() })).job.status, 'completed')
  }
  // Chats only grow here, so whatever lies beyond the earlier length is new. A message delivered
  // twice would show as an extra text.
  const arrived = texts().map((all, index) => all.slice(before[index]?.length))
  assert.deepEqual(arrived, [kind.texts, kind.texts])
  // With two recipients, individual forwarding makes two batches and nothing else. Any other share
  // makes one snapshot and two deliveries, even if it had to be confirmed twice.
  assert.deepEqual(made(), draft.mode === 'individual' ? [0, 0, 2] : [1, 2, 0])
  if (!found) return 'unsaved'
  if (job?.status !== 'completed') return 'unfrozen'
  // Judged by the row found before the resume: `completed` means that the share ended without
  // help.
  return found.status === 'completed' ? 'completed' : 'paused'
}

async function copyOnce({ services, messenger, sender, killDuring }: Scene): Promise<Outcome> {
  const { trial, office } = services
  const reader = messenger.member(messenger.direct(trial, colleagueOf(office)), trial)
  const deliveryId =
    office.messenger.messages.after(reader, 0, 10).find(({ text }) => text === '生长曲线')?.deliveryId ?? ''
  // Stays the same across the kill, so the second `save` asks for the same copy and not for
  // another.
  const id = newId()
  const made = watchEffects(services, ['library-copy.created', 'drive-folder.created', 'drive-upload.completed'])
  async function save(): Promise<string> {
    let { copy } = await sender.ask({ kind: 'copy-start', id, deliveryId, title })
    // Resumes a pause only while it carries no error. A copy with an error leaves the loop and
    // fails the check for `completed`.
    while (copy.status === 'paused' && !copy.error) ({ copy } = await sender.ask({ kind: 'copy-resume', id }))
    return copy.status
  }
  await killDuring(save())
  assert.equal(await save(), 'completed')
  // One copy with two folders and three files, although `save` ran twice.
  assert.deepEqual(made(), [1, 2, 3])
  return 'copy'
}
