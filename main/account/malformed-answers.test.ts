/*
 * Checks that the code which reads the service's answers refuses damaged ones with a controlled
 * error. Each entry of `readers` pairs a request with a good answer and a way to run the code that
 * sends it. `mutate` damages that answer in a random way, and `outcomeOf` serves it to one shared
 * signed-in account and sorts what happens into a word. The good answers must first come out as
 * "success"; after that every random round must come out as "refused". At the end, abort listeners
 * and heap growth show whether the rounds left anything behind.
 */
import { getEventListeners } from 'node:events'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { DesktopError } from '../../common/errors/index.ts'
import { parseJson } from '../../lib/pure/records.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { seededRandom } from '../../tests/support/random.ts'
import { anna, aSignedInAccount, MemoryDrafts, type TestAccount, tokenOf } from './account.fixture.ts'
import { BackgroundRequests } from './business/background-requests.ts'
import { aChange, aPage } from './changes/change-page.fixture.ts'
import { DomainPoll } from './changes/domain-poll.ts'
import { type Operation, operations } from './operations.fixture.ts'

interface Reader extends Operation {
  /** The fields without which the answer is malformed, as paths with dots. */
  vital?: string[]
}

const effective = (key: string) => ({ key, status: 'effective', version: '1' })

/** For the readers that say "nothing" by their result, and not by failing. */
function requireSomething(run: Operation['run']): Operation['run'] {
  // Undefined, false and an empty array become a `DesktopError`, which `outcomeOf` counts as
  // "refused" like any other controlled failure.
  return async (...given) => {
    const result = await run(...given)
    if (!result || (Array.isArray(result) && result.length === 0)) throw new DesktopError('NOTHING', '')
  }
}

async function pollOnce(made: TestAccount): Promise<boolean> {
  let isOnline = false
  const emit = async ({ online }: { online: boolean }) => {
    // One event that says online is enough; a later one that says offline doesn't take it back.
    isOnline ||= online
  }
  const requests = new BackgroundRequests(made, 0, made.account.generation)
  await new DomainPoll('drive', '1', requests, { drafts: new MemoryDrafts(), emit }).step()
  return isOnline
}

const readers: Reader[] = [
  {
    sends: 'POST /api/auth/login',
    answer: { access_token: tokenOf(anna) },
    vital: ['access_token'],
    run: made => made.signInDesk.login(anna),
  },
  {
    sends: 'GET /api/auth/me',
    answer: { phone: anna.phone, nickname: '安娜' },
    vital: ['phone', 'nickname'],
    run: made => made.account.requireSession(),
  },
  {
    sends: 'POST /api/auth/send-sms',
    answer: { status: 'submitted' },
    vital: ['status'],
    run: made => made.signInDesk.registrationCode(anna),
  },
  {
    sends: 'GET /api/v1/legal/documents',
    answer: { documents: [effective('privacy'), effective('user-service')] },
    vital: ['documents', 'documents.0', 'documents.0.version', 'documents.1.status', 'documents.1.key'],
    run: made => made.registrationMaterials.registrationAgreements(),
  },
  {
    sends: 'GET /api/v1/legal/documents/privacy',
    answer: { title: '隐私政策', version: '1', content_markdown: '# 隐私' },
    vital: ['title', 'version', 'content_markdown'],
    run: made => made.registrationMaterials.registrationDocument('privacy'),
  },
  {
    sends: 'GET /api/v1/drive/changes',
    answer: aPage({ items: [aChange()] }),
    vital: ['schema_version', 'next_cursor', 'has_more', 'items', 'items.0', 'items.0.revision', 'items.0.entity_id'],
    run: requireSomething(pollOnce),
  },
  { ...operations.gatewayModel, vital: ['data', 'data.0', 'data.0.id', 'data.0.input_modalities.0'] },
  {
    ...operations.watchAnnouncementChanges,
    vital: ['schema_version', 'revision'],
    run: requireSomething(operations.watchAnnouncementChanges.run),
  },
  {
    ...operations.observationCapabilities,
    vital: ['schema_version', 'schema_revision', 'supported_events'],
    run: requireSomething(operations.observationCapabilities.run),
  },
  { ...operations.watchAvatarChanges, run: requireSomething(operations.watchAvatarChanges.run) },
  operations.sendActivityEvents,
  operations.sendObservations,
  operations.remoteControlRequest,
  operations.planMigrationRequest,
  operations.clientAnnouncements,
  operations.clientAnnouncementEvent,
  operations.collaborationRequest,
  operations.libraryRequest,
  operations.sandboxRequest,
  operations.sandboxUpload,
]

/**
 * The fixed seed repeats the same draws in each run, so a round number in a failure leads back to
 * the same damage as long as the tables stay as they are.
 */
const random = seededRandom(2030)
const below = (count: number) => Math.floor(random() * count)
const pick = <Item>(items: readonly Item[]) => items[below(items.length)] as Item
/**
 * A single shared object, because `outcomeOf` recognises the broken stream by identity and not by
 * its message.
 */
const connectionLost = new TypeError('terminated')

function answerOf(body: BodyInit, status = 200): Response {
  return new Response(body, { status, headers: { 'content-type': 'application/json' } })
}

/** Changes bytes until the text is no JSON any more. */
function garbled(text: string): Uint8Array<ArrayBuffer> {
  const bytes = new TextEncoder().encode(text)
  // One overwritten byte may leave valid JSON, such as another letter inside a string, so bytes
  // are changed until parsing fails.
  while (parseJson(Buffer.from(bytes).toString()) !== undefined) bytes[below(bytes.length)] = below(256)
  return bytes
}

function withJunkAt(answer: object, path: string): string {
  // The answers in the table serve all rounds, so the junk goes into a copy.
  const copy = structuredClone(answer)
  const keys = path.split('.')
  const last = keys.pop() ?? ''
  // For "documents.0.version" this walks "documents" and "0" and stops at the first document,
  // whose "version" is then replaced. Array indexes work as string keys here.
  const parent = keys.reduce((value, key) => Reflect.get(value, key), copy)
  // `JSON.stringify` leaves out a field that is undefined, but turns an undefined array element
  // into null. The object whose `toString` is null makes a plain string conversion throw.
  Reflect.set(parent, last, pick<unknown>([undefined, null, -1.5, {}, { toString: null }, [[]], [null]]))
  return JSON.stringify(copy)
}

function breakingOff(text: string): ReadableStream {
  const chunks = [Buffer.from(text)]
  return new ReadableStream({
    // The first pull hands out the whole text and the next one fails, so the reader has seen
    // complete JSON in a body that never ended properly.
    pull: controller => (chunks.length > 0 ? controller.enqueue(chunks.pop()) : controller.error(connectionLost)),
  })
}

function mutate({ answer, vital = [] }: Reader): Response {
  const text = JSON.stringify(answer)
  // Functions, so that only the picked damage is carried out. Each vital path adds one choice to
  // the six general ones: with five paths, five of eleven picks put junk into a field.
  const mutations = [
    () => answerOf(text.slice(0, below(text.length))),
    () => answerOf(garbled(text)),
    () => answerOf(text + text),
    () => answerOf('['.repeat(below(20_000)) + text),
    () => answerOf(breakingOff(text)),
    () => answerOf(text, pick([300, 302, 400, 401, 403, 404, 409, 422, 426, 429, 500, 503])),
    ...vital.map(path => () => answerOf(withJunkAt(answer, path))),
  ]
  return pick(mutations)()
}

function usedHeapBytes(): number {
  setFlagsFromString('--expose-gc')
  // The flag only affects contexts created after it is set, hence the new context to get hold of
  // `gc`. Collecting first keeps garbage out of the figure.
  runInNewContext('gc')()
  return process.memoryUsage().heapUsed
}

test('of 10,000 malformed answers none is taken for a success, none crashes, and none is kept', async () => {
  // Time leaps from one answer to the next, so that no back-off or cooldown keeps a request from being sent.
  let now = 0
  const made = await aSignedInAccount({ clock: { now: () => now } })

  async function outcomeOf(reader: Reader, answer: () => object): Promise<string> {
    now += 120_000
    // An earlier answer may have ended the session. Signing in has to come before the answer is
    // replaced, or the login reader's damaged answer would be used here.
    if (made.account.signedInRevision === undefined) await made.signInDesk.login(anna)
    made.service.sent.length = 0
    const undo = made.service.on(reader.sends, answer)
    const failure = await reader
      .run(made, () => {})
      .then(
        () => undefined,
        error => error,
      )
    undo()
    // Comes first, because a run that sent no request says nothing about how the answer was read.
    if (made.service.sentTo(reader.sends).length === 0) return 'never asked'
    if (!failure) return 'success'
    return failure instanceof DesktopError || failure === connectionLost ? 'refused' : `crash: ${failure}`
  }

  // Without this, a reader that fails on every answer would pass all the rounds below.
  for (const reader of readers) expect(await outcomeOf(reader, () => reader.answer), reader.sends).toBe('success')
  const wrong: string[] = []
  let heapBefore = 0
  for (let round = 0; round < 10_000; round++) {
    // The first 2000 rounds let caches and compiled code settle. The other 8000 may then add less
    // than 8 MiB, roughly a kilobyte each.
    if (round === 2000) heapBefore = usedHeapBytes()
    const reader = pick(readers)
    const outcome = await outcomeOf(reader, () => mutate(reader))
    if (outcome !== 'refused') wrong.push(`round ${round}, ${reader.sends}: ${outcome}`)
  }
  expect(wrong.slice(0, 10)).toEqual([])
  expect(getEventListeners(made.account.signal, 'abort')).toEqual([])
  expect(usedHeapBytes() - heapBefore).toBeLessThan(8 * MiB)
})
