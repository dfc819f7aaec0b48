/*
 * Gives one runtime's automation server access to the pages of one task, for as long as the
 * request stays valid. `open` starts an endpoint and writes the server's configuration, and each
 * tool call is then authorised before it runs. Pages are added and removed as tabs change, and the
 * calls now running, together with the user's last action, decide whose a download is. `revoke`
 * cuts access at once, while `close` also removes the private files.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, realpath, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { GuestDownload, Guests } from '../../../shell/index.ts'
import type { BrowserMcpConnection, TaskBrowserRequest } from '../../agent/index.ts'
import type { BrowserAccess } from '../../core/index.ts'
import type { McpPage } from '../dependencies.ts'
import type { ResearchBrowser } from '../research-browser.ts'
import type { Bundle } from './bundle/verify-bundle.ts'
import { CdpEndpoint } from './proxy/cdp-endpoint.ts'
import type { DownloadProgress, TaskBrowserHost } from './proxy/task-browser-host.ts'
import { playwrightBrowserTools, runtimeConfigLine, serverConfig } from './server-config.ts'
import { WorkspaceFiles } from './workspace-files.ts'

export interface BridgeConnectionDependencies {
  researchBrowser: ResearchBrowser
  engine: Guests['engine']
  access(accountKey: string): Promise<BrowserAccess>
  revoked(connection: BridgeConnection): void
}

export const connectionsFolder = (home: string) => join(home, 'browser-connections')

/** What one runtime's automation server has of the desktop: an endpoint, a configuration and an output folder. */
export class BridgeConnection implements BrowserMcpConnection {
  /**
   * Empty until `prepare` has finished; `open` hands out only connections that have it set.
   */
  config = ''
  private readonly privateFolder: string
  private readonly files: WorkspaceFiles
  /**
   * Holds keys instead of a count, so finishing the same call twice has no effect.
   */
  private readonly runningCalls = new Set<string>()
  /** Downloads that are still on their way into the output folder. */
  private comingDownloads = 0
  private endpoint: CdpEndpoint | undefined
  /**
   * Set by the user's actions and cleared when a call finishes; `takeDownload` reads it.
   */
  private userCameLast = false
  private isRevoked = false
  private closing: Promise<void> | undefined

  static async open(request: TaskBrowserRequest, bundle: Bundle, dependencies: BridgeConnectionDependencies) {
    // The workspace path is resolved through its links first, so `WorkspaceFiles` starts from the
    // real folder.
    const connection = new BridgeConnection(request, await realpath(request.workspace), dependencies)
    try {
      await connection.prepare(bundle)
      return connection
    } catch (error) {
      // Preparation may fail after the folder or the endpoint exists, so closing here removes what
      // was already made.
      await connection.close()
      throw error
    }
  }

  private constructor(
    private readonly request: TaskBrowserRequest,
    workspace: string,
    private readonly dependencies: BridgeConnectionDependencies,
  ) {
    // One random id names both the private folder and this connection's files in the workspace,
    // which keeps connections apart.
    const id = randomUUID()
    this.privateFolder = join(connectionsFolder(request.home), id)
    this.files = new WorkspaceFiles(workspace, id)
  }

  valid(): boolean {
    return !this.isRevoked && this.request.valid()
  }

  serves(taskId: string): boolean {
    // Asks for the task id each time instead of keeping a copy, so a changed id is followed.
    return this.request.taskId() === taskId
  }

  /**
   * Throws unless the tool may run now. The task is required again after the waits, because the
   * session can end during any of them.
   */
  async authorize(tool: string, args: unknown): Promise<void> {
    this.requireTaskId()
    if (!playwrightBrowserTools.includes(tool)) throw new Error('BROWSER_TOOL_UNAVAILABLE')
    const { enabled } = await this.dependencies.access(this.request.owner)
    this.requireTaskId()
    if (!enabled) throw new Error('BROWSER_TOOLS_DISABLED')
    await this.files.checkArguments(tool, args)
    // Any command of the agent may have removed them since, or put a link in their place.
    await this.files.ensureOutputFolders()
    this.requireTaskId()
  }

  started(callKey: string): void {
    this.runningCalls.add(callKey)
    this.endpoint?.setCallRunning(true)
  }

  finished(callKey: string): void {
    // An unknown or already finished key stops here; otherwise it would wrongly clear
    // `userCameLast`.
    if (!this.runningCalls.delete(callKey)) return
    // The agent's own clicks and keys have counted as use, too.
    this.userCameLast = false
    // With two calls running, the end of the first leaves the endpoint marked as running.
    this.endpoint?.setCallRunning(this.runningCalls.size > 0)
  }

  image(item: object): Promise<Uint8Array | undefined> {
    return this.files.readScreenshot(item)
  }

  async addPage(page: McpPage): Promise<void> {
    // A page that can't be attached ends the whole connection, and the caller sees no error.
    await this.endpoint?.addPage(page).catch(() => this.revoke())
  }

  removePage(tabId: string): void {
    this.endpoint?.removePage(tabId)
  }

  noteUse(): void {
    this.userCameLast = true
  }

  /** Returns where it is to be saved, or nothing when it isn't the agent's. A page may begin one long after the click. */
  takeDownload({ id, openerId }: McpPage, download: GuestDownload): string | undefined {
    const { endpoint } = this
    // A download counts as the user's if they acted last and no call is running. During a call it
    // may be the agent's even if the user has just clicked.
    if (!endpoint || (this.userCameLast && this.runningCalls.size === 0)) return undefined
    const guid = randomUUID()
    const start = { guid, url: download.url, suggestedFilename: download.suggestedName }
    // A link that opens a file in a new window begins its download before that window can be attached.
    const isReported =
      endpoint.downloadStarted(id, start) || (openerId !== undefined && endpoint.downloadStarted(openerId, start))
    // The endpoint accepted the download for neither the page nor its opener, so it is left to the
    // caller.
    if (!isReported) return undefined
    const report = (state: DownloadProgress['state']) =>
      endpoint.downloadProgress({ guid, state, receivedBytes: download.receivedBytes, totalBytes: download.totalBytes })
    // Counted until `ended`, whatever the ending, because `release` must not remove a folder that
    // a file is still heading for.
    this.comingDownloads++
    download.events.on('progress', () => report('inProgress'))
    download.events.on('ended', ending => {
      this.comingDownloads--
      report(ending === 'completed' ? 'completed' : 'canceled')
    })
    // The file is saved under the random id; the suggested name travels only in the report, so
    // equal names don't collide.
    return join(this.files.downloadFolder, guid)
  }

  /** Ends all access. `mcp.json` stays until `close`: a server that is just starting would fail its session without it. */
  revoke(): void {
    // Later calls do nothing, which matters because `release` and a failed `addPage` may both come
    // here.
    if (this.isRevoked) return
    const taskId = this.request.taskId()
    // Set before anybody is told, so that `valid` is already false when `revoked` runs and a
    // nested call returns at once.
    this.isRevoked = true
    this.dependencies.revoked(this)
    this.endpoint?.close()
    // Only a call in progress leaves something to quiet down in the browser; the task id was read
    // above, before access ended.
    if (taskId && this.runningCalls.size > 0) this.dependencies.researchBrowser.mcpQuiesce(this.request.owner, taskId)
  }

  close(): Promise<void> {
    // Every caller gets the same promise, so the release runs once.
    this.closing ??= this.release()
    return this.closing
  }

  private async prepare(bundle: Bundle): Promise<void> {
    const { files, privateFolder } = this
    const configPath = join(privateFolder, 'mcp.json')
    // Only the owner's user account may enter the folder or, by the mode below, read the
    // configuration.
    await mkdir(privateFolder, { recursive: true, mode: 0o700 })
    // The endpoint has to be running first, as the configuration written next is built from it.
    this.endpoint = await CdpEndpoint.start(this.host())
    await writeFile(configPath, JSON.stringify(serverConfig(this.endpoint, files.outputFolder)), { mode: 0o600 })
    this.config = runtimeConfigLine(bundle, configPath, files.workspace)
  }

  private async release(): Promise<void> {
    // Access ends before the files go, so no new download can be taken while the folders are
    // removed.
    this.revoke()
    await Promise.all([
      rm(this.privateFolder, { recursive: true, force: true }),
      this.comingDownloads === 0 && this.files.removeEmptyOutputFolders(),
    ])
  }

  /**
   * What the endpoint may do with the browser. Each operation asks for the task id when it runs,
   * so it fails once the connection is revoked.
   */
  private host(): TaskBrowserHost {
    const { researchBrowser: browser, engine } = this.dependencies
    const { owner } = this.request
    const createPage = async () => browser.mcpCreate(owner, this.requireTaskId())
    return {
      createPage,
      valid: () => this.valid(),
      version: () => engine().then(({ version }) => ({ chrome: version, userAgent: `Mozilla/5.0 Chrome/${version}` })),
      pages: async () => {
        const pages = await browser.mcpPages(owner, this.requireTaskId())
        // A task without pages gets a new one, so the list is never empty.
        return pages.length > 0 ? pages : [await createPage()]
      },
      closePage: tabId => browser.mcpClose(owner, this.requireTaskId(), tabId),
      activatePage: tabId => browser.mcpActivate(owner, this.requireTaskId(), tabId),
    }
  }

  /**
   * Returns the current task id, or throws if there is none or the connection is no longer valid.
   */
  private requireTaskId(): string {
    const taskId = this.request.taskId()
    if (!taskId || !this.valid()) throw new Error('BROWSER_SESSION_EXPIRED')
    return taskId
  }
}
