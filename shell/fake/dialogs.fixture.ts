/*
 * Answers dialogs from scripts that a test fills, one script for each kind of dialog. A call
 * records its options, then takes a queued answer or waits for one, so the test may speak before
 * or after the dialog opens. The dialog methods turn the raw answer into the promised result, such
 * as a button's label into its index.
 */
import type { Dialogs, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from '../index.ts'

/** A dialog takes the next answer of its script. When there is none, it stands until `answer` gives one. */
class Script<Options, Answer> {
  readonly shown: Options[] = []
  private readonly answers: Answer[] = []
  private readonly standing = new Set<(answer: Answer) => void>()

  get isOpen(): boolean {
    return this.standing.size > 0
  }

  answer(...answers: Answer[]): void {
    for (const answer of answers) {
      // A set keeps the order of insertion, so this is the dialog that has stood longest.
      // Answering removes it, and the next round finds the next one: with two standing, the third
      // of three answers is queued.
      const [oldest] = this.standing
      if (oldest) oldest(answer)
      else this.answers.push(answer)
    }
  }

  /** Resolves to nothing when the signal closes the dialog. */
  show(options: Options, signal?: AbortSignal): Promise<Answer | undefined> {
    this.shown.push(options)
    // An aborted dialog is recorded but uses up no answer.
    if (signal?.aborted) return Promise.resolve(undefined)
    // Tests the length and not the answer, because `undefined` is a valid answer for a save
    // dialog.
    if (this.answers.length > 0) return Promise.resolve(this.answers.shift())
    return new Promise(resolve => {
      const finish = (answer: Answer | undefined) => {
        this.standing.delete(finish)
        resolve(answer)
      }
      this.standing.add(finish)
      // An abort after the answer does no harm, since a promise keeps its first result.
      signal?.addEventListener('abort', () => finish(undefined))
    })
  }
}

export class FakeDialogs implements Dialogs {
  /** Answered with a button's label or index. */
  readonly messageBoxes = new Script<MessageBoxOptions, string | number>()
  readonly openDialogs = new Script<OpenDialogOptions, string[]>()
  readonly saveDialogs = new Script<SaveDialogOptions, string | undefined>()

  async showMessageBox(options: MessageBoxOptions): Promise<number> {
    // An aborted box counts as its cancel button, or as button 0 when none is named.
    const answer = (await this.messageBoxes.show(options, options.signal)) ?? options.cancelId ?? 0
    if (typeof answer === 'number') return answer
    if (!options.buttons?.includes(answer)) throw new Error(`The box "${options.message}" has no button "${answer}"`)
    return options.buttons.indexOf(answer)
  }

  async showOpenDialog(options: OpenDialogOptions): Promise<string[]> {
    return (await this.openDialogs.show(options)) ?? []
  }

  showSaveDialog(options: SaveDialogOptions): Promise<string | undefined> {
    return this.saveDialogs.show(options)
  }
}
