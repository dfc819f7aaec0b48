/*
 * Connects the calls of the model with the tools that extensions supply. A toolbox is gathered for
 * a turn, shows the model the tools that the conversation entitles it to, and runs a call by
 * finding its tool, parsing the input and remembering the output under the call's id. A tool's
 * error becomes text that the model can read and react to. An aborted turn is the exception: the
 * error passes through and the call stays unanswered.
 */
import { parseJson } from '../../lib/pure/records.ts'
import { KiB } from '../../lib/pure/sizes.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { Core } from '../core.ts'
import { type Call, type Entry, type Part, textPart } from '../model/conversation.ts'
import { bytesOfDataUrl, keepPicture } from '../model/pictures.ts'
import { discoveryTool, keyOf } from '../tools/discovery.ts'
import type { Tool, ToolContext, ToolOutput, TurnFacts } from '../tools/tool.ts'
import type { ActiveTurn } from './active-turn.ts'
import { cutMiddle } from './limits.ts'

/** Even a result that is meant to stay whole must not fill the window alone. */
const wholeOutputLimitBytes = 256 * KiB

/** The tools of one model request, and the way a call of one becomes a result. */
export class Toolbox {
  private constructor(
    private readonly core: Core,
    private readonly turn: ActiveTurn,
    private readonly facts: TurnFacts,
    private readonly tools: Tool[],
  ) {}

  static async gather(core: Core, turn: ActiveTurn, facts: TurnFacts): Promise<Toolbox> {
    // The lists keep the order of the extensions, which decides in find when a call without a
    // namespace fits several tools.
    const lists = await Promise.all(core.extensions.map(extension => extension.tools?.(facts) ?? []))
    // Retired tools go before the deferred ones are picked out, so discovery can't bring them
    // back.
    const tools = lists.flat().filter(tool => !isRetired(core, tool.name, tool.namespace?.name))
    const deferred = tools.filter(tool => tool.deferred)
    if (deferred.length > 0) tools.push(discoveryTool(core, turn, deferred))
    return new Toolbox(core, turn, facts, tools)
  }

  offered(conversation: Entry[]): Tool[] {
    // Read from the conversation each time, not remembered here. Compaction carries the discovery
    // entries over, so a tool once found stays on offer.
    const discovered = new Set(conversation.flatMap(entry => (entry.type === 'discovery' ? entry.toolKeys : [])))
    return this.tools.filter(tool => !tool.deferred || discovered.has(keyOf(tool)))
  }

  /** A call that is cut off gets no result: that is how recovery knows that its outcome is open. */
  async run(call: Call): Promise<void> {
    const output = await this.outputOf(call)
    const { secret } = output
    this.turn.remember([{ type: 'result', callId: call.callId, parts: await this.partsOf(output), secret }])
  }

  private async outputOf(call: Call): Promise<ToolOutput> {
    try {
      const tool = this.find(call)
      const output = await tool.run(inputOf(call, tool), this.context())
      // A tool may return normally although the turn was aborted meanwhile. Its output must not be
      // stored then.
      this.turn.signal.throwIfAborted()
      this.turn.closeItems('completed')
      return output
    } catch (error) {
      // Tells an abort from a failure of the tool. Without it an interrupted call would get an
      // error as its result, and recovery would take it for answered.
      this.turn.signal.throwIfAborted()
      this.turn.closeItems('failed')
      return { text: messageOf(error) }
    }
  }

  private find({ name, namespace }: Call): Tool {
    // Retired tools are already missing from the list, so without this check the model would only
    // hear that there is no such tool.
    if (isRetired(this.core, name, namespace)) {
      throw new Error(`The tool ${name} has been retired. Don't call it again.`)
    }
    // A call of vrd_web_search without a namespace finds the tool in vrd, but one that names a
    // wrong namespace finds nothing.
    const named = this.tools.filter(tool => tool.name === name)
    // Models sometimes leave the namespace out.
    const tool = named.find(candidate => candidate.namespace?.name === namespace) ?? (namespace ? undefined : named[0])
    if (!tool) throw new Error(`There is no tool named ${name}.`)
    return tool
  }

  private context(): ToolContext {
    const { core, turn } = this
    return {
      ...this.facts,
      environment: core.config.commandEnvironment,
      startItem: (type, fields) => turn.startItem(type, fields),
      ask: (method, params, waitingOn) =>
        core.connection.ask({ method, params: { ...turn.key, ...params }, waitingOn }, turn.signal),
      interruptTurn: () => turn.stop(),
    }
  }

  private async partsOf({ text, whole, images = [] }: ToolOutput): Promise<Part[]> {
    // With whole set, a text of 300 KiB keeps roughly its first and last 128 KiB. Otherwise the
    // model's own limit applies.
    const parts = [textPart(cutMiddle(text, whole ? wholeOutputLimitBytes : this.facts.model.toolOutputLimitBytes))]
    const folder = this.core.store.rollouts.picturesFolderOf(this.turn.key.threadId)
    for (const url of images) parts.push(await keepPicture(folder, bytesOfDataUrl(url)))
    return parts
  }
}

function isRetired({ config }: Core, name: string, namespace: string | undefined): boolean {
  // A bare name retires the tool in every namespace, a name such as vrd.vrd_web_search only in
  // that one.
  return config.retiredTools.has(name) || config.retiredTools.has(`${namespace}.${name}`)
}

function inputOf({ input, isFreeform }: Call, tool: Tool): unknown {
  if (isFreeform && tool.parameters === 'text') return input
  // Blank input counts as an empty object, so a tool without arguments can be called with nothing.
  const parsed = parseJson(input.trim() || '{}')
  // Thrown inside the try of outputOf, so the model reads this as the result and can call again.
  if (parsed === undefined) throw new Error('The arguments are not valid JSON.')
  return parsed
}
