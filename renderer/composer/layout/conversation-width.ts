import { clamp } from '../../../lib/pure/clamp.ts'

/** `directory` is the files mode without an open document. */
export type SplitMode = 'default' | 'web' | 'files' | 'directory'

export interface ConversationWidth {
  width: number
  min: number
  max: number
}

/** In a narrower body, content takes the conversation's place instead of standing beside it. */
export const splitFromPx = 720

const splitterPx = 5

/** The conversation's share of a body. `stored` is that mode's stored width. */
export function conversationWidthOf(mode: SplitMode, bodyWidth: number, stored?: number): ConversationWidth {
  const room = Math.max(0, bodyWidth - splitterPx)
  const { min, max, usual } = limitsOf(mode, room)
  const widest = Math.max(min, max)
  const wanted = stored === undefined ? usual : asStoredWidth(mode, bodyWidth, stored)
  return { min, max: widest, width: Math.round(clamp(wanted, min, widest)) }
}

/**
 * A directory keeps its width when the window grows, so there the other side of the splitter is stored.
 * Converts in both directions.
 */
export function asStoredWidth(mode: SplitMode, bodyWidth: number, width: number): number {
  return mode === 'directory' ? Math.round(bodyWidth - splitterPx - width) : width
}

function limitsOf(mode: SplitMode, room: number): { min: number; max: number; usual: number } {
  const share = (fraction: number) => Math.round(room * fraction)
  const min = Math.min(280, share(0.4))
  const limits = {
    default: { min, max: Math.min(720, share(0.55), room - 320), usual: Math.min(420, share(0.32)) },
    web: { min, max: room - 280, usual: share(0.5) },
    files: { min, max: room - 485, usual: share(0.4) },
    directory: { min: Math.max(min, room - 480), max: room - 180, usual: room - 280 },
  }
  return limits[mode]
}
