/*
 * Installs a script in the window's page and speaks with the object it leaves there. `call` runs
 * one of its methods and brings back the result, `post` does so without waiting, and a loop
 * started by the constructor turns the script's reports into events. The `ended` signal ties these
 * together: once it aborts, the loop stops, and a new document needs a new stage.
 */
import { Emitter } from '../../lib/pure/emitter.ts'
import { unlessAborted } from '../../lib/waiting/unless-aborted.ts'
import type { Session } from '../chromium/session.ts'
import stageScript from '../in-page/guests/stage.ts?script'
import type { StageHelper, StageReport } from '../wire/guest-stage.ts'

/** The main process's end of the script that holds the guests' elements, for one document of the window. */
export class Stage {
  readonly events = new Emitter<{ report: [report: StageReport] }>()
  private readonly ending = new AbortController()
  readonly ended: AbortSignal = this.ending.signal
  private readonly helperId: Promise<string | undefined>

  constructor(private readonly window: Session) {
    // Not returned by value, so the object stays in the page and is known here by its id.
    const helper = window.evaluate(`(() => { ${stageScript}; return script })()`, { returnByValue: false })
    this.helperId = helper.then(({ objectId }) => objectId)
    // Must come after `helperId` is set, which the first call reads at once.
    void this.listen()
  }

  async call<Name extends keyof StageHelper>(
    name: Name,
    ...args: Parameters<StageHelper[Name]>
  ): Promise<Awaited<ReturnType<StageHelper[Name]>>> {
    const call = this.window.send('Runtime.callFunctionOn', {
      objectId: await unlessAborted(this.helperId, this.ended),
      functionDeclaration: `function (...args) { return this.${name}(...args) }`,
      arguments: args.map(value => ({ value })),
      awaitPromise: true,
      returnByValue: true,
    })
    const { result, exceptionDetails: failure } = await unlessAborted(call, this.ended)
    if (failure) throw new Error(failure.exception?.description ?? failure.text)
    return result.value
  }

  /** For a call that fails only when its guest or the document has gone, which events tell. */
  post<Name extends keyof StageHelper>(name: Name, ...args: Parameters<StageHelper[Name]>): void {
    this.call(name, ...args).catch(() => {})
  }

  end(): void {
    // A second call changes nothing, as a signal aborts only once.
    this.ending.abort(new Error("The window's page has gone"))
  }

  private async listen(): Promise<void> {
    while (!this.ended.aborted) {
      // Any failure ends the stage, including a script that could not be evaluated, since each
      // call needs its id.
      const reports = await this.call('takeReports').catch(() => this.end())
      for (const report of reports ?? []) this.events.emit('report', report)
    }
  }
}
