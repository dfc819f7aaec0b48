import { Emitter } from '../../lib/pure/emitter.ts'
import type { Session } from './session.ts'

export const worldName = 'shell'
/** The function by which the shell's scripts report, always with JSON. */
export const binding = 'reportToShell'

type Methods<Api> = { [Name in keyof Api]: (...args: never[]) => unknown }

/**
 * A script of the shell in the main frame of each of a target's documents, in a world that shares only the DOM with
 * the page's scripts. `Api` is what the script exports.
 */
export class OwnWorld<Api extends Methods<Api>, Report = never> {
  /** `ready` comes for each document, once its page is parsed. */
  readonly events = new Emitter<{ ready: []; report: [report: Report] }>()
  private contextId: number | undefined

  /** For a target that still waits, with `Page` and `Runtime` enabled. */
  constructor(
    private readonly session: Session,
    script: string,
  ) {
    session.events.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === worldName && context.auxData?.frameId === session.targetId) this.contextId = context.id
    })
    session.events.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === binding && executionContextId === this.contextId) this.events.emit('report', JSON.parse(payload))
    })
    session.post('Runtime.addBinding', { name: binding, executionContextName: worldName })
    session.post('Page.addScriptToEvaluateOnNewDocument', { source: script, worldName })
    session.events.on('Page.domContentEventFired', () => {
      // On a busy machine a new window's document can be quicker than the scripts that were to be in it. The next has them.
      if (this.contextId === undefined) session.post('Page.reload')
      else this.events.emit('ready')
    })
  }

  async call<Name extends keyof Api & string>(
    name: Name,
    ...args: Parameters<Api[Name]>
  ): Promise<Awaited<ReturnType<Api[Name]>>> {
    return (await this.run(name, args, true)).value
  }

  /** Returns the id of the object that the call returned, which stays in the page. */
  async callForObject<Name extends keyof Api & string>(name: Name, ...args: Parameters<Api[Name]>): Promise<string> {
    const { objectId } = await this.run(name, args, false)
    if (!objectId) throw new Error(`${name} returned no object`)
    return objectId
  }

  private run(name: string, args: unknown[], returnByValue: boolean) {
    const { contextId } = this
    if (contextId === undefined) throw new Error('The page has no document yet')
    // File choosers and the clipboard serve only a user's gesture.
    const options = { contextId, returnByValue, userGesture: true }
    return this.session.evaluate(`script.${name}(...${JSON.stringify(args)})`, options)
  }
}
