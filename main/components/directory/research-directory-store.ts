/*
 * Answers requests for the research directory, either from the last known copy or freshly from the
 * service. `action` checks the request against the current session, works out where that account's
 * copy lies, and lets equal requests share one run. A refresh validates the answer, writes it
 * sealed to the disk and then keeps it in memory. A read prefers memory and opens the file only
 * when memory has nothing. The fence in each `Place` ends the work with an error once the account
 * has changed.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import {
  type DirectoryAnswer,
  type DirectoryRequest,
  validateResearchDirectory,
} from '../../../common/components/index.ts'
import { invalidInput, standardError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { KeyedSingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { sha256Hex } from '../../../lib/sha256.ts'

/**
 * A copy may be stamped up to a minute ahead of the clock, which allows for small corrections of
 * the time. One stamped 60,001 ms ahead is refused.
 */
const clockToleranceMs = 60_000

type Locale = DirectoryRequest['locale']

interface DirectoryDependencies {
  root: string
  /** Throws while nobody is signed in. */
  identity(): { owner: string; revision: number }
  fetch(locale: Locale, revision: number): Promise<unknown>
  sealer: Sealer
  /** Tells one maker's service from another. */
  environment: string
  clock: Clock
}

/** One account's directory in one language. */
interface Place {
  path: string
  locale: Locale
  fence: Fence
}

/** The maker's directory of databases, journals and publishers, with a sealed copy for when it can't be reached. */
export class ResearchDirectoryStore {
  /** By the path of their copies. */
  private readonly known = new Map<string, DirectoryAnswer>()
  private readonly running = new KeyedSingleFlight<DirectoryAnswer | null>()
  /**
   * One queue for all places, so that two copies are never written at the same time.
   */
  private readonly writes = new SerialQueue()

  constructor(private readonly dependencies: DirectoryDependencies) {}

  async action(request: unknown): Promise<DirectoryAnswer | null> {
    const { root, identity, environment } = this.dependencies
    const { kind, locale, revision: askedRevision } = fieldsOf(request)
    if ((locale !== 'zh-CN' && locale !== 'en-US') || (kind !== 'read' && kind !== 'refresh')) {
      throw invalidInput('无效的目录请求。')
    }
    const { owner, revision } = identity()
    // The caller names the session it believes in. A request made before a change of account is
    // refused here instead of being answered for the new one.
    if (revision !== askedRevision) throw standardError('SESSION_CHANGED')
    // The folder's name is a digest of service and account, so each pair has its own copies and
    // the account's key doesn't show in the path. Encoding the two as JSON keeps their boundary
    // unambiguous.
    const place: Place = {
      path: join(root, sha256Hex(JSON.stringify([environment, owner])), `journal-v2-${locale}.encrypted`),
      locale,
      fence: new Fence(() => Object.values(identity())),
    }
    // The revision keeps a new session from joining a run of the old one, and the kind keeps a
    // read from waiting for a refresh.
    const key = JSON.stringify([owner, revision, locale, kind])
    return this.running.run(key, () => (kind === 'read' ? this.read(place) : this.refresh(place, revision)))
  }

  private async read(place: Place): Promise<DirectoryAnswer | null> {
    const { path, fence } = place
    // A copy that is missing or damaged is as good as none: the next refresh replaces it.
    const copy = this.known.get(path) ?? (await fence.after(this.openCopy(place).catch(() => null)))
    // A refresh may have ended meanwhile.
    if (copy && !this.known.has(path)) this.known.set(path, copy)
    // Taken from the map again, so that a refresh that finished during the file read wins over the
    // older copy.
    return this.known.get(path) ?? null
  }

  /**
   * Gives null for a copy that belongs elsewhere or has an impossible time, and throws when it
   * can't be read, decrypted, parsed or validated. `read` treats both alike.
   */
  private async openCopy({ path, locale }: Place): Promise<DirectoryAnswer | null> {
    const { sealer, environment, clock } = this.dependencies
    const copy = fieldsOf(JSON.parse(await sealer.decrypt(await readFile(path))))
    const { fetchedAt } = copy
    if (copy.version !== 2 || copy.environment !== environment || copy.locale !== locale) return null
    if (typeof fetchedAt !== 'number' || fetchedAt < 0 || fetchedAt > clock.now() + clockToleranceMs) return null
    return { data: validateResearchDirectory(copy.data), fetchedAt }
  }

  /**
   * A failed write is swallowed, but the fence around it still rejects if the account changed
   * meanwhile. Only an answer that gets past it is remembered.
   */
  private async refresh(place: Place, revision: number): Promise<DirectoryAnswer> {
    const { fetch, clock } = this.dependencies
    const data = validateResearchDirectory(await place.fence.after(fetch(place.locale, revision)))
    const answer = { data, fetchedAt: clock.now() }
    // Without its copy the directory still serves from memory.
    await place.fence.after(this.writes.run(() => this.writeCopy(place, answer)).catch(() => {}))
    this.known.set(place.path, answer)
    return answer
  }

  private async writeCopy({ path, locale, fence }: Place, answer: DirectoryAnswer): Promise<void> {
    const { sealer, environment } = this.dependencies
    const sealed = await fence.after(sealer.encrypt(JSON.stringify({ version: 2, environment, locale, ...answer })))
    // The fence is checked once more as the last step of the write, since sealing and writing take
    // time in which the account can change.
    await writeAtomic(path, sealed, { lastCheck: () => fence.check() })
  }
}
