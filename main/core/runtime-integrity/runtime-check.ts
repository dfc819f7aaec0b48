import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { DesktopError, standardError } from '../../../common/errors/index.ts'
import type { RuntimeStatus } from '../../../common/runtime-status.ts'
import { unlessAborted } from '../../../lib/waiting/unless-aborted.ts'
import { type RuntimeTarget, readRuntimeStatus } from './runtime-distribution.ts'
import { runtimeLayout } from './runtime-layout.ts'

interface CheckedClient {
  start(): Promise<unknown>
  request(method: 'thread/list', params: { limit: number }): Promise<unknown>
  stop(): Promise<void>
}

export interface RuntimeCheckDependencies {
  target: RuntimeTarget
  state: { runtimeStatus: RuntimeStatus }
  /** The throw-away runtime's. Sandboxed commands must not write there: it would follow their links. */
  home: string
  createClient(binary: string, home: string): CheckedClient
}

const wholly = { recursive: true, force: true, maxRetries: 10, retryDelay: 250 }

/** Verifies the runtime's files again, then starts a throw-away runtime to see that it answers. No model is called. */
export class RuntimeCheck {
  private running: { outcome: Promise<RuntimeStatus>; stopping: AbortController } | undefined

  constructor(private readonly dependencies: RuntimeCheckDependencies) {}

  async run(): Promise<RuntimeStatus> {
    if (this.running) throw new DesktopError('BUSY', '运行时检查正在进行。')
    const stopping = new AbortController()
    this.running = { stopping, outcome: this.check(stopping.signal) }
    try {
      return await this.running.outcome
    } finally {
      this.running = undefined
    }
  }

  /** Resolves when the throw-away runtime and its folder are gone. */
  async stop(): Promise<void> {
    this.running?.stopping.abort(standardError('CANCELLED'))
    // The one who asked for the check hears how it ended.
    await this.running?.outcome.catch(() => {})
  }

  private async check(signal: AbortSignal): Promise<RuntimeStatus> {
    const { state, target, home } = this.dependencies
    state.runtimeStatus = await readRuntimeStatus(target)
    if (!state.runtimeStatus.verified) return state.runtimeStatus
    // A crash may have left the last one.
    await rm(home, wholly)
    await mkdir(home, { recursive: true, mode: 0o700 })
    try {
      await this.askEmptyRuntime(home, signal)
    } finally {
      // Windows holds on to the files of a process for a while. A temporary folder that stays does no harm.
      await rm(home, wholly).catch(() => {})
    }
    state.runtimeStatus = { ...state.runtimeStatus, message: '真实 App Server 握手与空历史查询通过；未调用模型。' }
    return state.runtimeStatus
  }

  private async askEmptyRuntime(home: string, signal: AbortSignal): Promise<void> {
    const { target, createClient } = this.dependencies
    signal.throwIfAborted()
    const client = createClient(join(target.folder, runtimeLayout(target.platform).entry), home)
    try {
      const answered = client.start().then(() => client.request('thread/list', { limit: 1 }))
      await unlessAborted(answered, signal)
    } finally {
      await client.stop()
    }
  }
}
