import { classifyErrorCode } from '../../../common/errors/index.ts'
import { logEvent } from '../../core/index.ts'

/** What a service may have to do when the account changes. `AccountSwitch` knows when. */
export const switchSteps = [
  'pause-remote-host',
  'resume-remote-host',
  'pause-plan-scheduler',
  'resume-plan-scheduler',
  'reset-file-drag',
  'clear-browser-data',
  'close-local-preview',
  'close-research-browser',
  'close-conversation-views',
  'close-collaboration-images',
  'close-avatars',
  'stop-sandbox-tool',
  'stop-sandbox-jobs',
  'flush-research-groups',
  'flush-drafts',
  'close-sessions',
  'close-single-task',
  'stop-runtime-check',
  'pause-cloud-transfers',
  'clear-cloud-cache',
  'reset-settings',
  'flush-diagnostics',
  'reconcile-sandbox-jobs',
  'refresh-notices',
  'wake-diagnostics',
] as const

export type SwitchStep = (typeof switchSteps)[number]

export interface SwitchStepContext {
  /** Of the account that is being left, when somebody was signed in. */
  previousKey?: string
  /** Whether a running turn must be known to have stopped before the switch goes on. */
  confirmStops?: boolean
}

type Action = (context: SwitchStepContext) => unknown

/** Where services that keep something per account enrol. A step that nobody has enrolled for is skipped. */
export class SwitchSteps {
  private readonly actions = new Map<SwitchStep, Action[]>()

  enrol(step: SwitchStep, action: Action): void {
    this.actions.set(step, [...(this.actions.get(step) ?? []), action])
  }

  /** One after the other, up to the first that fails. */
  async run(steps: readonly SwitchStep[], context: SwitchStepContext = {}): Promise<void> {
    for (const action of steps.flatMap(step => this.actions.get(step) ?? [])) await action(context)
  }

  /** For steps that talk to the services: the user doesn't wait for them, and their failure isn't the user's. */
  start(steps: readonly SwitchStep[]): void {
    for (const step of steps) {
      this.run([step]).catch(error => logEvent('account-step-failed', { step, code: classifyErrorCode(error) }))
    }
  }
}
