/*
 * Builds the setting in which the automation tests run: a real bridge over the fake shell's
 * browser, and a WebSocket client in place of the automation server. The bridge writes a config
 * file for its server; the fixture reads the endpoint and headers from it, as the server would,
 * and dials with them. The returned `session` object is shared with the bridge, so a test changes
 * the task, the validity or the tools switch by assigning to it. The client keeps what it hears in
 * one list, from which both replies and events are picked.
 */
import { once } from 'node:events'
import { mkdir, readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { type ClientOptions, WebSocket } from 'ws'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { FakeGuest } from '../../../shell/fake/guests.fixture.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aBrowser } from '../research-browser.fixture.ts'
import { PlaywrightBrowserBridge } from './playwright-browser-bridge.ts'

type Message = Record<string, unknown>

/** Plays the automation server's end of the socket. */
class Client {
  readonly heard: Message[] = []
  readonly closed: Promise<number>
  /** What it was told when it was closed. */
  reason = ''
  private lastId = 0

  constructor(readonly socket: WebSocket) {
    socket.on('message', data => this.heard.push(JSON.parse(String(data))))
    this.closed = new Promise(resolve => socket.on('close', resolve))
    socket.on('close', (_, reason) => {
      this.reason = String(reason)
    })
  }

  /**
   * Resolves with the whole message that bears the same id, so a refusal arrives as its `error`
   * field and doesn't reject. With no reply within five seconds it rejects.
   */
  ask(method: string, params: object = {}, sessionId?: unknown): Promise<Message> {
    const id = ++this.lastId
    this.socket.send(JSON.stringify({ id, method, params, sessionId }))
    return vi.waitUntil(() => this.heard.find(message => message.id === id), { interval: 2, timeout: 5000 })
  }

  /** The parameters of each such event so far. */
  async events(method: string): Promise<Message[]> {
    // A round trip first: messages on one socket keep their order, so events sent before this
    // reply are in `heard` by the time it resolves.
    await this.ask('Browser.getVersion')
    return this.heard.filter(message => message.method === method).map(({ params }) => fieldsOf(params))
  }
}

/** Each page has the target id `target-<its id>`. */
export function nameTarget(page: FakeGuest): FakeGuest {
  const attach = page.attachDebugger.bind(page)
  page.attachDebugger = async () => {
    const attached = await attach()
    // Set before the caller gets the debugger, so that the `Target.getTargetInfo` that
    // `AttachedPage.attach` sends at once already finds a name.
    attached.onSend = method =>
      method === 'Target.getTargetInfo' ? { targetInfo: { targetId: `target-${page.id}` } } : {}
    return attached
  }
  return page
}

/** The bridge over a browser on the fake shell, with a connection for `task`, which has one page. Time is real. */
export async function aBridge() {
  const setting = await aBrowser()
  vi.useRealTimers()
  const { browser, shell } = setting
  const folder = await temporaryFolder()
  const home = join(folder, 'home')
  const workspace = join(folder, 'workspace')
  await mkdir(workspace)
  const session = { taskId: 'task' as string | null, isValid: true, toolsEnabled: true }
  const bridge = new PlaywrightBrowserBridge({
    researchBrowser: browser,
    bundleFolder: resolve('resources/playwright-mcp'),
    engine: shell.guests.engine,
    access: async () => ({ enabled: session.toolsEnabled, epoch: '' }),
  })
  const { page, tabId } = await setting.open()
  nameTarget(page)
  // The two functions read `session` when called, so a later change reaches a connection that is
  // already open.
  const request = { owner: 'anna', home, workspace, taskId: () => session.taskId, valid: () => session.isValid }
  await mkdir(join(home, 'browser-connections/left-by-a-crash'), { recursive: true })
  const connection = await bridge.connect(request)
  onTestFinished(() => connection.close())
  const configPath = JSON.parse(connection.config.match(/"--config",(".*?")/)?.[1] ?? '')
  const { cdpEndpoint, cdpHeaders } = JSON.parse(await readFile(configPath, 'utf8')).browser

  async function dial(options: ClientOptions = { headers: cdpHeaders }, url: string = cdpEndpoint): Promise<Client> {
    // Wrapped before the socket opens, so that a message or a close that follows at once is not
    // missed.
    const client = new Client(new WebSocket(url, options))
    // Rejects if the socket reports an error first, which is how a refused handshake reaches the
    // tests.
    await once(client.socket, 'open')
    onTestFinished(() => client.socket.terminate())
    return client
  }

  /** As the server begins. `sessionId` is that of the first page. */
  async function attach() {
    const client = await dial()
    await client.ask('Target.setAutoAttach', { autoAttach: true, flatten: true })
    return { client, sessionId: (await client.events('Target.attachedToTarget'))[0]?.sessionId }
  }

  const files = { folder, home, workspace, configPath }
  return { ...setting, ...files, session, connection, page, tabId, cdpEndpoint, cdpHeaders, dial, attach }
}
