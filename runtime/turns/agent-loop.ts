/*
 * Drives a turn. `prepare` settles the facts and texts that stay fixed, then each `step` sends a
 * request, stores the answer and runs its calls one by one. A step hands nothing to the next in
 * memory: it reads the conversation from the store again, and a result of true means that another
 * step is due.
 */
import { readModelInfo } from '../config/model-catalog.ts'
import type { Core } from '../core.ts'
import { type Entry, type Part, textPart, unansweredCalls, usedTokens } from '../model/conversation.ts'
import { keepPicture } from '../model/pictures.ts'
import type { Prompt } from '../model/request.ts'
import type { Mail } from '../store/conversations.ts'
import { factsOf } from '../threads/loaded-threads.ts'
import type { TurnFacts } from '../tools/tool.ts'
import type { ActiveTurn } from './active-turn.ts'
import { type Answer, AnswerReader } from './answer-reader.ts'
import { canCompact, compact, isWindowExceeded } from './compaction.ts'
import { Toolbox } from './toolbox.ts'

const cutOffResult =
  'This call was interrupted. It may have had none, some or all of its effect: check before you repeat it.'

/** The work of a turn: ask the model, run its calls, and again. Everything it goes on from is in the database. */
export class AgentLoop {
  private constructor(
    private readonly core: Core,
    private readonly turn: ActiveTurn,
    private readonly facts: TurnFacts,
    private readonly developerTexts: string[],
  ) {}

  /** `note` tells the model what happened since it last spoke. */
  static async prepare(core: Core, turn: ActiveTurn, note: string | undefined): Promise<AgentLoop> {
    const { thread, stored, signal } = turn
    // Calls that were left without a result get one before anything else is added, so each call
    // stays paired. The note comes after them.
    turn.remember([
      ...unansweredCalls(turn.conversation()).map(
        ({ callId }): Entry => ({ type: 'result', callId, parts: [textPart(cutOffResult)] }),
      ),
      ...(note ? [{ type: 'note', text: note } as const] : []),
    ])
    const { permissions, model: modelId } = stored.settings
    if (!modelId) throw new Error('No model is configured')
    const model = await readModelInfo(core.config.modelCatalogPath, modelId)
    const facts = { thread: factsOf(thread), turnId: stored.turnId, permissions, model, signal }
    // Each extension has begun the turn before the first is asked for its instructions.
    for (const extension of core.extensions) extension.beginTurn?.(facts)
    // `Promise.all` keeps the order of the extensions, whichever answers first, so the texts don't
    // change places between turns.
    const additions = await Promise.all(core.extensions.map(extension => extension.instructions?.(facts)))
    const texts = [thread.settings.developerInstructions, describeSurroundings(turn), ...additions]
    return new AgentLoop(
      core,
      turn,
      facts,
      texts.flatMap(text => text || []),
    )
  }

  /** One model request with its calls. Returns whether the model waits for their results. */
  async step(): Promise<boolean> {
    const toolbox = await Toolbox.gather(this.core, this.turn, this.facts)
    const conversation = this.turn.conversation()
    // Measured before the mail is taken, so messages that have just come in stay out of what is
    // compacted.
    if (usedTokens(conversation) >= this.facts.model.compactAtTokens && canCompact(conversation)) {
      await compact(this.core, this.turn, this.prompt(toolbox))
    }
    await this.takeMail()
    const answer = await this.askWithinWindow(toolbox)
    // Stored before the calls run. Should the process end during one, the next `prepare` finds it
    // unanswered and says so to the model.
    this.record(answer)
    for (const call of answer.calls) await toolbox.run(call)
    return answer.calls.length > 0
  }

  private async takeMail(): Promise<void> {
    const { conversations } = this.core.store
    for (const mail of conversations.inbox(this.turn.key.threadId)) {
      const entry = await this.entryOf(mail)
      // The move doesn't go through `remember`, so it needs its own check after the wait for
      // pictures. Mail not yet moved stays in the inbox.
      this.turn.signal.throwIfAborted()
      conversations.moveFromInbox(this.turn.key, mail, entry)
    }
  }

  private async entryOf({ itemId, input }: Mail): Promise<Entry> {
    // Mail without an item id becomes a note. A part without text leaves an empty line: "a", a
    // picture and "b" give "a", a blank line and "b".
    if (itemId === null) return { type: 'note', text: input.map(part => ('text' in part ? part.text : '')).join('\n') }
    const folder = this.core.store.rollouts.picturesFolderOf(this.turn.key.threadId)
    const parts: Part[] = []
    for (const part of input) {
      // The path stands before the picture, so the model can tell which file it sees.
      if (part.type === 'text') parts.push(textPart(part.text))
      else parts.push(textPart(`[Attached picture: ${part.path}]`), await keepPicture(folder, part.path))
    }
    return { type: 'user', parts }
  }

  /** Our count of tokens is partly a guess, so the model may still find the request too long. */
  private async askWithinWindow(toolbox: Toolbox): Promise<Answer> {
    const prompt = this.prompt(toolbox)
    try {
      return await this.ask(prompt)
    } catch (error) {
      // There is one retry. If the shortened request fails as well, that error goes to the caller.
      if (!isWindowExceeded(error) || !canCompact(prompt.entries)) throw error
      await compact(this.core, this.turn, prompt)
      // The prompt is built again because the first still holds the entries from before the
      // compaction.
      return this.ask(this.prompt(toolbox))
    }
  }

  private ask(prompt: Prompt): Promise<Answer> {
    return new AnswerReader(this.turn, prompt.model.id).read(this.core.modelClient.stream(prompt, this.turn.signal))
  }

  private record({ entries, totalTokens }: Answer): void {
    const { store, connection } = this.core
    // The entries and the thread's token count are written together or not at all.
    store.database.transaction(() => {
      this.turn.remember(totalTokens ? [...entries, { type: 'usage', totalTokens }] : entries)
      if (totalTokens) store.threads.addTokens(this.turn.key.threadId, totalTokens)
    })
    // Without a reported count, the estimate for the conversation stands in, with the new entries
    // already in it.
    const last = { totalTokens: totalTokens ?? usedTokens(this.turn.conversation()) }
    const tokenUsage = { last, modelContextWindow: this.facts.model.contextWindowTokens }
    connection.notify('thread/tokenUsage/updated', { ...this.turn.key, tokenUsage })
  }

  private prompt(toolbox: Toolbox): Prompt {
    const { thread, stored } = this.turn
    // Read once and used twice, so the tools offered fit the history that is sent.
    const entries = this.turn.conversation()
    return {
      model: this.facts.model,
      effort: stored.settings.effort,
      instructions: thread.settings.baseInstructions,
      developerTexts: this.developerTexts,
      entries,
      tools: toolbox.offered(entries),
      picturesFolder: this.core.store.rollouts.picturesFolderOf(thread.id),
    }
  }
}

/** The day only, not the time: a text that changes with every turn would void the model's cache of the conversation. */
function describeSurroundings({ thread, stored }: ActiveTurn): string {
  // `startedAt` is in seconds and `Date` takes milliseconds. The start of the turn counts, so one
  // that runs past midnight keeps its text.
  const today = new Date(stored.record.startedAt * 1000).toDateString()
  return `Working folder: ${thread.cwd}\nOperating system: ${process.platform}\nToday: ${today}`
}
