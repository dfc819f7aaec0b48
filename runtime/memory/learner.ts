/*
 * Reads the talk of rested threads, has one model extract a note from each, then has another merge
 * the new notes into the summary. `run` takes the store's claim first and gives it back at the
 * end, so two runtimes don't pay for the same work. The epoch read at the start goes with every
 * extraction, and the store refuses a result whose epoch has passed. Progress is recorded per
 * thread, so a later run goes on from there.
 */
import { newId } from '../../lib/pure/clock.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { ExtensionHost, ModelQuestion, PastThread } from '../extension.ts'
import type { MemorySettings } from './memory-settings.ts'
import type { MemoryState, MemoryStore } from './memory-store.ts'
import {
  consolidateInstructions,
  consolidationInput,
  extractInstructions,
  noteLimit,
  nothingToKeep,
  summaryLimit,
} from './memory-texts.ts'
import { transcriptOf } from './transcript.ts'

type Host = Pick<ExtensionHost, 'clock' | 'log' | 'askModel' | 'pastThreads' | 'itemsOf'>

const hourMs = 3_600_000
const claimMs = 15 * 60_000
/**
 * Further notes wait for a later run: of 25 new ones, the 20 oldest go in now and 5 stay new.
 */
const notesPerConsolidation = 20

/** Turns conversations that have come to rest into notes, and notes into the summary. See README.md. */
export class Learner {
  constructor(
    private readonly store: MemoryStore,
    private readonly settings: MemorySettings,
    private readonly host: Host,
  ) {}

  /** What fails or is called off stays undone, and the next runtime tries again. */
  async run(signal: AbortSignal): Promise<void> {
    const state = this.store.state()
    const owner = newId()
    // The order matters: a memory that is off must not take the claim.
    if (!state.enabled || !this.store.claimLearning(owner, claimMs)) return
    try {
      let learned = 0
      for (const [thread, afterMs] of this.dueThreads(state)) {
        // Checked before each thread, since a model request can take long and memory may be reset
        // or switched off meanwhile.
        if (learned >= this.settings.max_rollouts_per_startup || !this.mayGoOn(state, signal)) break
        const transcript = transcriptOf(this.host.itemsOf(thread.id), afterMs)
        // Threads with nothing new to read cost no request and don't count. One whose request
        // fails does count, which bounds the requests of a start.
        if (transcript) learned++
        // Caught for each thread, so one failure doesn't keep the others from being read.
        await this.extract(state, thread, transcript, signal).catch(error => this.logFailure('extract', error))
      }
      // Runs even if nothing was learned now, because notes may be left from a failed
      // consolidation.
      if (this.mayGoOn(state, signal)) {
        await this.consolidate(signal).catch(error => this.logFailure('consolidate', error))
      }
    } finally {
      this.store.releaseLearning(owner)
    }
  }

  private mayGoOn({ epoch }: MemoryState, signal: AbortSignal): boolean {
    return !signal.aborted && this.store.state().epoch === epoch
  }

  /** Each with the time after which its talk is new. */
  private dueThreads({ learnFromMs }: MemoryState): [PastThread, number][] {
    const restingSinceMs = this.host.clock.now() - this.settings.min_rollout_idle_hours * hourMs
    const learnedThroughMs = this.store.learnedThroughMs()
    // A thread learned through 9:00 in a memory reset at 10:00 counts from 10:00, the later of the
    // two. It is due if it was updated after that and has rested since for the configured hours.
    return this.host
      .pastThreads()
      .map((thread): [PastThread, number] => [thread, Math.max(learnFromMs, learnedThroughMs.get(thread.id) ?? 0)])
      .filter(([{ updatedAtMs }, afterMs]) => updatedAtMs > afterMs && updatedAtMs <= restingSinceMs)
  }

  private async extract(
    { epoch }: MemoryState,
    thread: PastThread,
    transcript: string,
    signal: AbortSignal,
  ): Promise<void> {
    const question = { model: this.settings.extract_model, instructions: extractInstructions, text: transcript }
    // An empty transcript skips the model but is still recorded, so the thread isn't due again
    // until it is updated.
    const answer = transcript ? await this.askForText(question, signal) : nothingToKeep
    const note =
      answer.replace(/[.。]$/, '') === nothingToKeep ? undefined : { text: answer.slice(0, noteLimit), cwd: thread.cwd }
    this.store.recordLearning(epoch, thread.id, thread.updatedAtMs, note)
  }

  private async consolidate(signal: AbortSignal): Promise<void> {
    // Epoch and summary come from one read, so a reset after this point makes the store refuse the
    // answer.
    const { epoch, summary } = this.store.state()
    const notes = this.store.newNotes().slice(0, notesPerConsolidation)
    const last = notes.at(-1)
    if (!last) return
    const answer = await this.askForText(
      {
        model: this.settings.consolidation_model,
        effort: this.settings.consolidation_reasoning_effort,
        instructions: consolidateInstructions,
        text: consolidationInput(summary, notes),
      },
      signal,
    )
    // Marks the notes up to the last one shown. A note saved while the model was answering has a
    // higher id and stays new.
    this.store.recordSummary(epoch, answer.slice(0, summaryLimit), last.id)
  }

  /** An empty answer must not pass for "nothing to keep", nor replace the summary. */
  private async askForText(question: ModelQuestion, signal: AbortSignal): Promise<string> {
    const answer = (await this.host.askModel(question, signal)).trim()
    if (!answer) throw new Error('The model answered with no text')
    return answer
  }

  private logFailure(step: string, error: unknown): void {
    this.host.log('memory-learning-failed', { step, reason: messageOf(error) })
  }
}
