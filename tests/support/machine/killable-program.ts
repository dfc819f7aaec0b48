import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'

/** A child process that sends a message when it is up, and one for each that it is asked. */
export class KillableProgram {
  /** All that its lives have written to their error output. */
  complaints = ''
  private child: ChildProcess | undefined
  private ended: Promise<unknown> = Promise.resolve()
  private isUp = false

  constructor(
    private readonly path: string,
    private readonly onMessage: (message: Record<string, string>) => void = () => {},
  ) {}

  get pid(): number | undefined {
    return this.child?.pid
  }

  /** Returns its first message. */
  async start<Greeting>(args: string[], environment: NodeJS.ProcessEnv = {}): Promise<Greeting> {
    const env = { ...process.env, ...environment }
    const child = fork(this.path, args, { env, execArgv: [], stdio: ['ignore', 'ignore', 'pipe', 'ipc'] })
    this.child = child
    this.ended = once(child, 'exit')
    child.stderr?.on('data', text => {
      this.complaints += text
    })
    child.on('message', this.onMessage)
    const greeting = await this.nextMessage<Greeting>(child)
    this.isUp = true
    return greeting
  }

  tell(message: object): void {
    // One that can't be delivered shows as the end of the process.
    this.child?.send(message, () => {})
  }

  /** One at a time. Fails when the program is down, or dies before it answers. */
  async ask<Answer>(message: object): Promise<Answer> {
    if (!this.child || !this.isUp) throw new Error('The program is down')
    this.tell(message)
    return this.nextMessage(this.child)
  }

  async kill(): Promise<void> {
    this.isUp = false
    this.child?.kill('SIGKILL')
    await this.ended
  }

  private async nextMessage<Message>(child: ChildProcess): Promise<Message> {
    const died = this.ended.then(() => Promise.reject(new Error('The program has ended')))
    const [message] = await Promise.race([once(child, 'message'), died])
    return message
  }
}
