/*
 * Answers the client's commands from a map of the task's tabs, so that it learns of no others.
 * `receive` sends a command without a session to `rootCommand` and one with a session to the
 * `AttachedPage` that owns it; what these return or throw becomes the reply. Tabs enter through
 * `addPage` and leave through `removePage`, which also tell the client, depending on whether it
 * asked for discovery or auto-attachment. Attaching is asynchronous, so a page can be gone by the
 * time it is done, and several steps check for that. After `close` nothing more is sent.
 */
import { randomUUID } from 'node:crypto'
import type { Unsubscribe } from '../../../../lib/pure/emitter.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { within } from '../../../../lib/waiting/within.ts'
import type { McpPage } from '../../dependencies.ts'
import { AttachedPage, type Params } from './attached-page.ts'
import type { DownloadProgress, DownloadStart, TaskBrowserHost } from './task-browser-host.ts'

/** The reason is never told. */
const refusal = { code: -32000, message: 'Command unavailable in this task browser' }

/** The client gives up its connection after 15 s. */
const firstAttachMs = { forAll: 10_000, leastForEach: 500 }

/**
 * `attaching` is set as soon as somebody asks for the page, `attached` only when that has
 * succeeded. Commands, downloads and `named` look at `attached` alone.
 */
interface KnownPage extends McpPage {
  subscriptions: Unsubscribe[]
  attaching?: Promise<AttachedPage>
  attached?: AttachedPage
  /** A navigation that began during a call is still waiting for its document. */
  awaitsDocument?: boolean
}

interface TaskBrowserProxyDependencies {
  host: TaskBrowserHost
  send(message: object): void
  isCallRunning(): boolean
}

/** Speaks the DevTools protocol to one client, as a browser whose only pages are the tabs of one task. */
export class TaskBrowserProxy {
  private readonly contextId = randomUUID()
  /** By tab id. */
  private readonly pages = new Map<string, KnownPage>()
  /**
   * The ids that the client has heard of, so that it gets no progress for a download it wasn't
   * told about.
   */
  private readonly downloads = new Set<string>()
  private autoAttach = false
  private discover = false
  private closed = false

  constructor(private readonly dependencies: TaskBrowserProxyDependencies) {}

  async receive({ id, method, params, sessionId }: Params): Promise<void> {
    // Without a usable id there is nothing to address a reply to, so such a message is dropped in
    // silence.
    if (this.closed || !Number.isSafeInteger(id) || typeof method !== 'string') return
    try {
      const result = await (sessionId === undefined
        ? this.rootCommand(method, fieldsOf(params))
        : this.pageCommand(String(sessionId), method, fieldsOf(params)))
      // A command without a result is answered with an empty object. An undefined `sessionId`
      // vanishes when the message is turned into JSON, as a root reply needs.
      this.send({ id, result: result ?? {}, sessionId })
    } catch {
      this.send({ id, error: refusal, sessionId })
    }
  }

  async addPage(added: McpPage): Promise<void> {
    if (this.closed || added.contents.isDestroyed()) return
    // A tab that was suspended comes back with another page.
    if (this.pages.get(added.id)?.contents !== added.contents) this.removePage(added.id)
    // The same page added twice keeps its entry and its session. After a swap the old entry is
    // gone, so a new one is recorded.
    const page = this.pages.get(added.id) ?? this.record(added)
    if (this.autoAttach) await this.attachUnlessGone(page)
  }

  removePage(tabId: string): void {
    const page = this.pages.get(tabId)
    if (!page) return
    const { targetId } = this.describe(page)
    // Taken out before `detach`, so that if the `detached` callback calls this method again it
    // finds nothing and the client isn't told twice.
    this.pages.delete(tabId)
    for (const unsubscribe of page.subscriptions) unsubscribe()
    page.attached?.detach()
    if (page.attached) this.tell('Target.detachedFromTarget', { sessionId: page.attached.sessionId, targetId })
    if (this.discover) this.tell('Target.targetDestroyed', { targetId })
  }

  /** Returns whether the client was told. */
  downloadStarted(tabId: string, download: DownloadStart): boolean {
    // The attached target's id doubles as the id of the page's main frame. A page without a
    // session has none that the client knows, so its download is left to the caller.
    const frameId = this.pages.get(tabId)?.attached?.targetId
    if (!frameId) return false
    this.downloads.add(download.guid)
    this.tell('Browser.downloadWillBegin', { ...download, frameId })
    return true
  }

  downloadProgress(progress: DownloadProgress): void {
    if (this.downloads.has(progress.guid)) this.tell('Browser.downloadProgress', progress)
    // Forgotten only after the final state has been passed on.
    if (progress.state !== 'inProgress') this.downloads.delete(progress.guid)
  }

  /** After `isCallRunning` has changed. */
  followCalls(): void {
    for (const { attached } of this.pages.values()) attached?.followCalls()
  }

  close(): void {
    // Set before the pages go, which silences the events that `removePage` would send.
    this.closed = true
    for (const { id, contents, awaitsDocument } of [...this.pages.values()]) {
      // Such a page answers no command, so the next client would wait for it in vain.
      if (awaitsDocument) contents.stop()
      this.removePage(id)
    }
    this.downloads.clear()
  }

  private async rootCommand(method: string, params: Params): Promise<object | undefined> {
    const { host } = this.dependencies
    switch (method) {
      case 'Browser.getVersion':
        return describeBrowser(await host.version())
      case 'Target.setAutoAttach':
        // Each `break` in this switch leads to the error at its end, so an unsupported variant is
        // refused like an unknown command.
        if (params.autoAttach !== true || params.flatten !== true) break
        return this.startAutoAttach()
      case 'Target.setDiscoverTargets':
        this.discover = Boolean(params.discover)
        // Pages that are already there are announced too, since the client asks after they were
        // recorded. When discovery is being switched off, `tellDiscovery` sends nothing.
        for (const page of this.pages.values()) this.tellDiscovery('Target.targetCreated', page)
        return {}
      case 'Target.getTargets':
        return { targetInfos: [...this.pages.values()].map(page => this.describe(page)) }
      case 'Target.getTargetInfo':
        return { targetInfo: params.targetId === undefined ? this.describeSelf() : this.describe(this.named(params)) }
      case 'Target.createTarget':
        // A missing context id counts as this browser's own. Any other id, or a start address
        // other than `about:blank`, is refused.
        if (params.url !== 'about:blank' || (params.browserContextId ?? this.contextId) !== this.contextId) break
        return this.createTarget()
      case 'Target.attachToTarget':
        if (params.flatten !== true) break
        return { sessionId: (await this.attach(this.named(params))).sessionId }
      case 'Target.closeTarget':
        return this.closeTarget(this.named(params))
      case 'Target.activateTarget':
        return void host.activatePage(this.named(params).id)
    }
    throw new Error('Beyond the task')
  }

  private pageCommand(sessionId: string, method: string, params: Params): unknown {
    for (const { attached } of this.pages.values()) {
      if (attached?.hasSession(sessionId)) return attached.command(sessionId, method, params)
    }
    throw new Error('Unknown session')
  }

  /** A page that hangs or has crashed mustn't keep the client from the others. It is announced once it answers. */
  private async startAutoAttach(): Promise<object> {
    // The pages share 10 s, but each gets at least 500 ms. If the first uses up all 10 s,
    // `deadline - now` is 0 for the second and `Math.max` gives it 500 ms; with a third that hangs
    // the total is 11 s, still below the client's 15 s.
    const deadline = performance.now() + firstAttachMs.forAll
    // Set before the waiting, so that a page that is added or navigates meanwhile is attached as
    // well.
    this.autoAttach = true
    for (const page of [...this.pages.values()]) {
      await within(Math.max(deadline - performance.now(), firstAttachMs.leastForEach), this.tryToAttach(page))
    }
    return {}
  }

  private async createTarget(): Promise<object> {
    const { host } = this.dependencies
    const created = await host.createPage()
    // The client left while the page was being made, so nobody would use it. `addPage` then
    // records nothing and the lookup below throws.
    if (this.closed) host.closePage(created.id)
    await this.addPage(created)
    const page = this.pages.get(created.id)
    if (!page) throw new Error('Page retired')
    return { targetId: this.describe(page).targetId }
  }

  private closeTarget({ id }: KnownPage): object {
    this.dependencies.host.closePage(id)
    this.removePage(id)
    return { success: true }
  }

  /** A page that was never attached can't be named. */
  private named({ targetId }: Params): KnownPage {
    const page = [...this.pages.values()].find(({ attached }) => attached && attached.targetId === targetId)
    if (!page) throw new Error('Unknown target')
    return page
  }

  private record(added: McpPage): KnownPage {
    const { id, contents } = added
    // One page under two tab ids would get two sessions and be announced twice.
    if ([...this.pages.values()].some(page => page.contents === contents)) throw new Error('Duplicate browser page')
    const moved = () => page.attached && this.tellDiscovery('Target.targetInfoChanged', page)
    const page: KnownPage = {
      ...added,
      subscriptions: [
        contents.events.on('destroyed', () => this.removePage(id)),
        contents.events.on('navigation-started', () => {
          // Only a navigation begun during a call counts. One begun outside a call resets the
          // mark.
          page.awaitsDocument = this.dependencies.isCallRunning()
        }),
        contents.events.on('navigated', () => {
          page.awaitsDocument = false
          moved()
          // This is the second chance for a page that failed before. For one that is attached,
          // `attach` just returns the settled promise.
          if (this.autoAttach) void this.tryToAttach(page)
        }),
        contents.events.on('navigated-in-page', moved),
      ],
    }
    this.pages.set(id, page)
    this.tellDiscovery('Target.targetCreated', page)
    return page
  }

  /** It is tried again with the page's next document. */
  private async tryToAttach(page: KnownPage): Promise<void> {
    await this.attach(page).catch(() => {})
  }

  /** A pop-up may close itself at once, which is no reason to end the conversation. */
  private async attachUnlessGone(page: KnownPage): Promise<void> {
    await this.attach(page).catch(error => {
      if (this.pages.get(page.id) === page) throw error
    })
  }

  private attach(page: KnownPage): Promise<AttachedPage> {
    // Concurrent callers share one attempt, and later ones get the same session. A failure clears
    // the field, so the next call starts afresh.
    page.attaching ??= this.attachPage(page).catch(error => {
      page.attaching = undefined
      throw error
    })
    return page.attaching
  }

  private async attachPage(page: KnownPage): Promise<AttachedPage> {
    const attached = await AttachedPage.attach(page.contents, {
      contextId: this.contextId,
      isCallRunning: this.dependencies.isCallRunning,
      send: message => this.send(message),
      describe: () => this.describe(page),
      detached: () => this.removePage(page.id),
    })
    // Compares the entry itself and not just the tab id, because the tab may have got another page
    // during the wait.
    if (this.pages.get(page.id) !== page) {
      attached.detach()
      throw new Error('Page retired')
    }
    // Set before the announcement, so that `describe` gives the attached target's id and
    // `attached: true`.
    page.attached = attached
    const { sessionId } = attached
    this.tell('Target.attachedToTarget', { sessionId, targetInfo: this.describe(page), waitingForDebugger: false })
    return attached
  }

  /**
   * Until a page is attached its tab id stands in as `targetId`; afterwards the real one is used.
   * An opener is named only while it is attached itself.
   */
  private describe({ id, contents, openerId = '', attached }: KnownPage) {
    return {
      targetId: attached?.targetId ?? id,
      type: 'page',
      title: contents.state.title,
      url: contents.state.url,
      attached: attached !== undefined,
      browserContextId: this.contextId,
      openerId: this.pages.get(openerId)?.attached?.targetId,
      canAccessOpener: false,
    }
  }

  private describeSelf(): object {
    return { targetId: this.contextId, type: 'browser', title: 'VRD task browser', url: '', attached: true }
  }

  private tellDiscovery(method: string, page: KnownPage): void {
    if (this.discover) this.tell(method, { targetInfo: this.describe(page) })
  }

  private tell(method: string, params: object): void {
    this.send({ method, params })
  }

  private send(message: object): void {
    if (!this.closed) this.dependencies.send(message)
  }
}

function describeBrowser({ chrome, userAgent }: { chrome: string; userAgent: string }): object {
  const jsVersion = process.versions.v8
  return { protocolVersion: '1.3', product: `Chrome/${chrome}`, revision: 'vrd-embedded', userAgent, jsVersion }
}
