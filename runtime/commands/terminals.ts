import type { CodeHostLink } from './processes/code-host-link.ts'
import { endFamily } from './processes/process-family.ts'
import type { Launch } from './processes/shell-process.ts'
import { Terminal, type TerminalFacts } from './terminal.ts'

const runningLimitPerThread = 16

/** The commands of all threads of this process. */
export class Terminals {
  private readonly terminals = new Map<string, Terminal>()
  /** A command that has ended may have left something in the background, so these outlast their terminals. */
  private readonly threadsThatRan = new Set<string>()
  private started = 0

  constructor(private readonly codeHost: CodeHostLink) {}

  async start(facts: Omit<TerminalFacts, 'processId'>, launch: Launch): Promise<Terminal> {
    const running = this.running(facts.threadId).map(terminal => terminal.facts.processId)
    if (running.length >= runningLimitPerThread) {
      throw new Error(`Too many commands are still running (${running.join(', ')}). Stop one or wait for it first.`)
    }
    await this.codeHost.ensureRunning()
    const processId = `p${++this.started}`
    const terminal = new Terminal({ ...facts, processId }, `${this.markOf(facts.threadId)}${processId}/`)
    this.threadsThatRan.add(facts.threadId)
    await terminal.start(launch)
    this.terminals.set(processId, terminal)
    return terminal
  }

  find(threadId: string, processId: string): Terminal | undefined {
    const terminal = this.terminals.get(processId)
    return terminal?.facts.threadId === threadId ? terminal : undefined
  }

  running(threadId: string): Terminal[] {
    return this.of(threadId).filter(terminal => !terminal.ending)
  }

  /** Its end has been told to the model. */
  forget(terminal: Terminal): void {
    this.terminals.delete(terminal.facts.processId)
  }

  /** A terminal that can't be ended stays listed, which is how the client learns of it. */
  async clean(threadId: string): Promise<void> {
    if (!this.threadsThatRan.has(threadId)) return
    await Promise.all([...this.running(threadId).map(terminal => terminal.stop()), endFamily(this.markOf(threadId))])
    for (const terminal of this.of(threadId)) {
      if (terminal.ending) this.forget(terminal)
    }
  }

  async close(): Promise<void> {
    await Promise.all([...this.threadsThatRan].map(threadId => this.clean(threadId)))
  }

  private of(threadId: string): Terminal[] {
    return [...this.terminals.values()].filter(terminal => terminal.facts.threadId === threadId)
  }

  private markOf(threadId: string): string {
    return `${this.codeHost.mark}${threadId}/`
  }
}
