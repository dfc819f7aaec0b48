/*
 * Holds the latest status of the three components and sends the user's actions to the desktop
 * bridge. Office and blender statuses arrive through followers, science through a poll that
 * schedules its successor after each answer. Actions and science polls share one way of asking,
 * and their results are merged into the state of the one component concerned. A counter settles
 * the race between a science poll and a science action.
 */
import type { BridgeResult, DesktopApi } from '../../../common/bridge/index.ts'
import type {
  BlenderAction,
  ComponentAction,
  ComponentStatus,
  ScienceAction,
} from '../../../common/components/index.ts'
import { askDesktop, Store } from '../../base/index.ts'
import { followStatus } from '../follow-status.ts'
import { followOfficeStatus } from '../office/office-status.ts'

export type PluginId = 'office' | 'blender' | 'science'

export type PluginRequest =
  | { id: 'office'; action: ComponentAction }
  | { id: 'blender'; action: BlenderAction }
  | { id: 'science'; action: ScienceAction }

export interface PluginState {
  status?: ComponentStatus
  /** An action awaits its answer. */
  isActing: boolean
  /**
   * Kept apart from `pollError`, so that a successful poll doesn't wipe the message of a failed
   * action. The next action clears it.
   */
  actionError: string
  pollError: string
}

const pollPauseMs = 1200
/**
 * One object serves as the start of all three. That works because `change` builds a new object
 * instead of writing into this one.
 */
const unknown: PluginState = { isActing: false, actionError: '', pollError: '' }

const unanswered = {
  office: '组件服务暂不可用，请重试。',
  blender: '组件服务暂不可用，请重试。',
  science: '环境服务暂不可用，请重试。',
}

/** The three optional components. The science environment sends no pushes, so it is polled. */
export class PluginStore extends Store<Record<PluginId, PluginState>> {
  /** Moves when a science action begins and when it ends: an older poll must not paint over its answer. */
  private scienceMoves = 0

  constructor(private readonly desktop: DesktopApi) {
    super({ office: unknown, blender: unknown, science: unknown })
  }

  /** Keeps the statuses up to date until the returned function is called. */
  watch(): () => void {
    const { desktop } = this
    const ends = [
      followOfficeStatus(desktop, status => this.change('office', { status })),
      followStatus({ ask: desktop.blender, subscribe: desktop.onBlender }, status =>
        this.change('blender', { status }),
      ),
      this.pollScience(),
    ]
    return () => {
      for (const end of ends) end()
    }
  }

  async act(request: PluginRequest): Promise<void> {
    const { id } = request
    this.change(id, { isActing: true, actionError: '' })
    if (id === 'science') this.scienceMoves++
    const answer = await this.ask(request)
    if (id === 'science') this.scienceMoves++
    // A failed action leaves the last known status in place and adds just the error.
    this.change(id, { isActing: false, ...(answer.ok ? { status: answer.value } : { actionError: answer.message }) })
  }

  private pollScience(): () => void {
    let isPolling = true
    let cancelNext = () => {}
    const poll = async () => {
      // Taken before asking. If it is 0 and a cancel begins and ends meanwhile, the counter stands
      // at 2 and the late answer is dropped. A poll begun during the action sees 1 and is dropped
      // too.
      const moves = this.scienceMoves
      const answer = await this.ask({ id: 'science', action: 'status' })
      // The watch may have ended while the answer was under way. Without this a new timer would
      // start that nobody cancels.
      if (!isPolling) return
      const change = answer.ok ? { status: answer.value, pollError: '' } : { pollError: answer.message }
      if (moves === this.scienceMoves) this.change('science', change)
      // Set even when the answer was dropped, or polling would end there. Waiting for the answer
      // first keeps polls from overlapping.
      cancelNext = this.timers.after(pollPauseMs, poll)
    }
    void poll()
    return () => {
      isPolling = false
      cancelNext()
    }
  }

  private ask({ id, action }: PluginRequest): Promise<BridgeResult<ComponentStatus>> {
    const { desktop } = this
    return askDesktop(() => {
      if (id === 'office') return desktop.officeComponent(action)
      return id === 'blender' ? desktop.blender(action) : desktop.science(action)
    }, unanswered[id])
  }

  private change(id: PluginId, change: Partial<PluginState>): void {
    this.set({ [id]: { ...this.state[id], ...change } })
  }
}
