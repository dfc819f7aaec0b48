/*
 * Stands between the guests and the application's callbacks, so that callers get a usable answer
 * whether a rule is missing, fails or decides. Rules that must decide at once run through
 * `allows`, those that may take their time through `answer`. Both report an error and return the
 * refusal.
 */
import type { GuestRules } from '../interface/partitions.ts'

/** The application's rules with their defaults. Whatever one of them throws becomes a refusal, so no page waits for ever. */
export class Rules {
  constructor(private readonly given: GuestRules) {}

  get takesDownloads(): boolean {
    return this.given.placeDownload !== undefined
  }

  get answersDialogs(): boolean {
    return this.given.answerDialog !== undefined
  }

  allowNavigation = (...args: Args<'allowNavigation'>) => allows(() => this.given.allowNavigation?.(...args) ?? true)
  allowRequest = (...args: Args<'allowRequest'>) => allows(() => this.given.allowRequest?.(...args) ?? true)
  /**
   * A missing rule refuses popups, while navigation and requests are allowed without one.
   */
  allowPopup = (...args: Args<'allowPopup'>) => allows(() => this.given.allowPopup?.(...args) ?? false)

  /**
   * The default stands inside the callback, apart from the refusal: no rule gives true, a rule
   * that throws gives false.
   */
  allowLeaving = (...args: Args<'allowLeaving'>) => answer(() => this.given.allowLeaving?.(...args) ?? true, false)
  allowPermission = (...args: Args<'allowPermission'>) => answer(() => this.given.allowPermission?.(...args), false)
  answerLogin = (...args: Args<'answerLogin'>) => answer(() => this.given.answerLogin?.(...args), undefined)
  answerDialog = (...args: Args<'answerDialog'>) =>
    answer(() => this.given.answerDialog?.(...args), { accepted: false })
  placeDownload = (...args: Args<'placeDownload'>) => answer(() => this.given.placeDownload?.(...args), undefined)
}

type Args<Name extends keyof GuestRules> = Parameters<NonNullable<GuestRules[Name]>>

function allows(rule: () => boolean): boolean {
  try {
    return rule()
  } catch (error) {
    tell(error)
    return false
  }
}

async function answer<T>(rule: () => T | Promise<T> | undefined, refusal: NoInfer<T>): Promise<T> {
  try {
    // Awaiting inside the `try` also catches a promise that rejects. Only null and undefined
    // become the refusal; false stays an answer.
    return (await rule()) ?? refusal
  } catch (error) {
    tell(error)
    return refusal
  }
}

function tell(error: unknown): void {
  console.error(`A rule for guest pages failed, which counts as a refusal: ${String(error)}`)
}
