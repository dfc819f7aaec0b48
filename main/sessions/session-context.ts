/*
 * Holds the mutable state of the loaded account, its session list and its open connections, and
 * passes itself to the helpers that read and change that state. `whenReady` is the entry for work
 * on an account: it loads the account, runs the work and refuses both if the sign-in changes
 * meanwhile. Calls to the catalogue's runtime go through `request`, which sets up its fence before
 * it sends. Opening a session is left to `opener`, and `runtimes` then answers which sessions are
 * open. Changes to `data` reach the disk through `persist`, or through the two save methods that
 * don't make the caller wait.
 */
import { join } from 'node:path'
import { accountChangedMessage, DesktopError, standardError, standardMessages } from '../../common/errors/index.ts'
import { Fence } from '../../common/fence.ts'
import { isProjectArchived } from '../../common/projects/index.ts'
import type { ProjectRecord, RequestMethod, RequestParams } from '../../common/runtime/index.ts'
import type { SessionRow } from '../../common/workbench/index.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import { KeyedSingleFlight } from '../../lib/pure/waiting/single-flight.ts'
import {
  type AgentConnection,
  type AttachedRecovery,
  MemoryControl,
  type RuntimeClient,
  RuntimeTransportError,
  SkillsCatalog,
} from '../agent/index.ts'
import { memoryContext } from './accessors/memory-context.ts'
import { skillContext } from './accessors/skill-context.ts'
import { AccountFence } from './account-fence.ts'
import { AccountLoader } from './account-loader.ts'
import { loadProjects } from './catalog/listings.ts'
import type { HomeHost } from './home/index.ts'
import { SessionActivity } from './lists/session-activity.ts'
import { listSessions } from './lists/session-list.ts'
import { SidebarSessionPages } from './lists/sidebar-pages.ts'
import { SessionOpener } from './open/session-opener.ts'
import type { SessionEvents, SessionManagerDependencies } from './session-dependencies.ts'
import { emptyDesktopState } from './state/desktop-state.ts'
import type { StateFile } from './state/state-file.ts'
import { waitingAttention } from './status/attention.ts'
import { StatusVersions } from './status/status-versions.ts'

/** What the parts of the session manager share. It holds no rule of its own; see README.md. */
export class SessionContext implements HomeHost {
  readonly events = new Emitter<SessionEvents>()
  readonly queue = new SerialQueue()
  /**
   * A queue of its own, so status readings wait for one another and not for the work in `queue`.
   */
  readonly statusReadings = new SerialQueue()
  readonly clock
  readonly newId

  // The loaded account. `owner` is its key, and empty while there is none.
  owner = ''
  data = emptyDesktopState()
  file: StateFile | undefined
  /**
   * While this is null, `request` rejects with RUNTIME_DISCONNECTED.
   */
  catalog: RuntimeClient | null = null
  memoryAvailable = false
  projects: ProjectRecord[] = []
  /** Raised when a close begins, long before the account is forgotten. */
  closeCount = 0

  // The session list of the selected project.
  sessions: SessionRow[] = []
  nextCursor: string | null = null
  archived = false
  search = ''

  // The open sessions.
  readonly runtimes = new Map<string, AgentConnection>()
  /**
   * Keyed by the connection and not by a session id, since the id can change while the connection
   * lives on.
   */
  readonly recoveries = new Map<AgentConnection, AttachedRecovery>()
  readonly sessionLoadErrors = new Map<string, string>()
  readonly stopVersions = new Map<string, number>()
  readonly stops = new KeyedSingleFlight<void>()
  readonly cloudQueueAccess = new Map<string, () => boolean>()

  /**
   * These get a context that is still being built. The constructor body runs after the field
   * initialisers, so their constructors must not read `clock`, `newId`, `skills`, `sidebarPages`
   * or `statusVersions`.
   */
  readonly loader = new AccountLoader(this)
  readonly opener = new SessionOpener(this)
  readonly activity = new SessionActivity(this)
  /**
   * Given as a function, so that `memoryContext` reads the fields when it is called and not now,
   * when no account is loaded.
   */
  readonly memory: MemoryControl = new MemoryControl(() => memoryContext(this))
  readonly skills: SkillsCatalog
  readonly sidebarPages
  readonly statusVersions

  constructor(readonly dependencies: SessionManagerDependencies) {
    this.clock = dependencies.clock
    this.newId = dependencies.newId
    // Made here and not in an initialiser because it takes `newId`, which has just been set, and
    // `report`, which is a field initialised further down.
    this.skills = new SkillsCatalog({
      readContext: request => skillContext(this, request),
      newId: this.newId,
      report: this.report,
    })
    this.sidebarPages = new SidebarSessionPages(dependencies.newId)
    this.statusVersions = new StatusVersions(dependencies.newId())
  }

  get home(): string {
    // Follows `owner`, so it names an account's folder only while one is loaded: owner `alice`
    // under `/data/accounts` gives `/data/accounts/alice`.
    return join(this.dependencies.agentHost.homeRoot, this.owner)
  }
  get models() {
    return this.dependencies.agentHost.models
  }
  get validateWorkspace() {
    return this.dependencies.agentHost.validateWorkspace
  }
  get activeProjects(): ProjectRecord[] {
    return this.projects.filter(project => !isProjectArchived(project))
  }
  get selected(): AgentConnection | undefined {
    // Undefined when nothing is selected, and also when the selected session has not been opened.
    return this.runtimes.get(this.data.sessionId ?? '')
  }

  /**
   * This and the functions below are arrow fields, so they keep their `this` when they are handed
   * over bare, as `report` is in the constructor.
   */
  readonly report = (failure: unknown) => this.events.emit('diagnostic', failure)
  readonly authorize = () => this.dependencies.agentHost.authorize()
  /**
   * `async` turns the exception that is thrown when nobody is signed in into a rejection.
   */
  readonly localAuthorize = async () => this.dependencies.localAuthorize()
  readonly readSettings = async () => (await this.dependencies.appSettings.read()).settings
  readonly ready = (): Promise<void> => this.loader.ready()
  readonly list = (cursor?: string): Promise<void> => listSessions(this, cursor)
  /**
   * Does nothing when no state file is loaded, whereas `persist` throws.
   */
  readonly saveSoon = () => this.file?.saveSoon()
  readonly saveInBackground = () => this.file?.saveInBackground()

  isSignedIn(accountKey: string): boolean {
    try {
      return this.dependencies.localAuthorize() === accountKey
    } catch {
      // Nobody is.
      return false
    }
  }

  /** That account is signed in, and it is the one that is loaded. */
  serves(accountKey: string): boolean {
    return accountKey === this.owner && this.isSignedIn(accountKey)
  }

  /** Loads the account that is signed in now, and refuses the work and its result once there is another. */
  async whenReady<T>(work: () => Promise<T>, sameAccount = this.signInFence()): Promise<T> {
    // The fence is made with the arguments, before the load begins. If the revision goes from 1 to
    // 2 during `ready()`, `work` is never called. A caller that has already waited for something
    // should pass a fence from before that wait.
    sameAccount.check()
    await sameAccount.after(this.ready())
    return sameAccount.after(work())
  }

  signInFence(): Fence {
    // Reads neither `owner` nor `data`, so it can be made before any account is loaded.
    return new Fence(() => [this.dependencies.accountRevision()], 'SESSION_CHANGED', accountChangedMessage)
  }

  fence(code = 'SESSION_CHANGED', text = standardMessages.SESSION_CHANGED, readMarks = (): unknown[] => []) {
    return new AccountFence(this, { code, text }, readMarks)
  }

  /** Also holds while the account is being closed, when the ends of its turns must still be written down. */
  stateFence(): Fence {
    // The mark is the `data` object itself. The sign-in revision is not read, so a sign-out alone
    // doesn't end it.
    return new Fence(() => [this.data])
  }

  checkHomeRevision(revision: number): Promise<void> {
    return this.fence('SESSION_CHANGED', '账号已变更，请重新打开首页。').checkAccount(revision ?? null)
  }

  /**
   * An undefined revision passes unchecked here, while `checkHomeRevision` turns it into null and
   * has that checked.
   */
  async checkGivenRevision(revision: number | undefined): Promise<void> {
    if (revision !== undefined) await this.checkHomeRevision(revision)
  }

  async persist(): Promise<void> {
    // Without a file nothing could be written, so the caller must not be told that its change was
    // saved.
    if (!this.file) throw standardError('SESSION_CHANGED')
    await this.stateFence().after(this.file.save())
  }

  /** Asks the catalogue's runtime. No answer reaches a later account. */
  async request<Method extends RequestMethod>(method: Method, params: RequestParams<Method>, timeoutMs?: number) {
    if (!this.catalog) throw new RuntimeTransportError('RUNTIME_DISCONNECTED', 'Runtime not connected')
    return this.fence().after(this.catalog.request(method, params, timeoutMs))
  }

  async createProject(params: RequestParams<'project/create'>): Promise<ProjectRecord> {
    const { project } = await this.request('project/create', params)
    // Reloads the list before returning, so that the caller can go on to look the project up by
    // its id.
    await loadProjects(this)
    return project
  }

  findProject(projectId: unknown): ProjectRecord | undefined {
    // Finds archived projects too, and so does `readProject`. The comparison is strict, so an id
    // of another type finds nothing.
    return this.projects.find(({ id }) => id === projectId)
  }

  findActiveProject(projectId: unknown): ProjectRecord | undefined {
    return this.activeProjects.find(({ id }) => id === projectId)
  }

  readProject(projectId: unknown): ProjectRecord {
    const project = this.findProject(projectId)
    if (!project) throw new DesktopError('INVALID_PROJECT', '项目不存在。')
    return project
  }

  projectName(projectId: string | null): string {
    return this.findProject(projectId)?.name ?? '本地项目'
  }

  /** The caller lists the sessions. */
  select(projectId: string | null, sessionId: string | null, archived = false): void {
    // Only changes fields. Until the caller lists again, `sessions` and `nextCursor` still belong
    // to the former selection, and nothing is saved here.
    this.data.projectId = projectId
    this.data.sessionId = sessionId
    this.archived = archived
    this.search = ''
  }

  getRuntime(sessionId: string, allowOtherProject = false, model?: string): Promise<AgentConnection> {
    return this.opener.open({ sessionId, allowOtherProject, model })
  }

  /** The id under which a connection is held. It changes when a draft's thread starts. */
  idOf(connection: AgentConnection): string | undefined {
    // The map is keyed by id, so the way back is a search by identity. It finds nothing once the
    // connection is no longer held.
    for (const [id, held] of this.runtimes) {
      if (held === connection) return id
    }
    return undefined
  }

  waitingAttention(sessionId: string): string | undefined {
    return waitingAttention(this, sessionId)
  }

  readonly agentTreeOf: HomeHost['agentTreeOf'] = sessionId => {
    // Looks only at open sessions and opens none, so the answer is undefined for a closed one.
    const tree = this.runtimes.get(sessionId)?.agentTree
    return tree && { nodes: tree.summaries(), error: tree.loadError }
  }
}
