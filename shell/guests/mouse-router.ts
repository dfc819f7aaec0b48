import type { Protocol } from 'devtools-protocol'
import type { Session } from '../chromium/session.ts'
import type { Point } from '../interface/geometry.ts'

type MouseEvent = Protocol.Input.DispatchMouseEventRequest

interface Aim extends Point {
  session: Session
}

/**
 * Chromium finds the frame under the pointer in what it last drew. A minimised window draws nothing and a busy one is
 * late, so a click would miss a frame of another site and still succeed. The documents themselves always know.
 */
export class MouseRouter {
  private isDragging = false

  constructor(private readonly frameSessions: () => Session[]) {}

  async send(root: Session, event: MouseEvent): Promise<unknown> {
    if (event.type === 'mouseMoved') this.isDragging = (event.button ?? 'none') !== 'none'
    else if (event.type === 'mousePressed') this.isDragging = false
    const atRoot = { session: root, x: event.x, y: event.y }
    // A drag belongs to the frame in which it began, wherever the pointer is.
    const isLeftToChromium = this.isDragging || this.frameSessions().length === 0
    const { session, x, y } = isLeftToChromium ? atRoot : await this.descend(atRoot)
    return session.send('Input.dispatchMouseEvent', { ...event, x, y })
  }

  private async descend(aim: Aim): Promise<Aim> {
    // It fails where no element lies, and when the document has just gone.
    const inner = await this.findFrameAt(aim).catch(() => undefined)
    return inner ? this.descend(inner) : aim
  }

  private async findFrameAt({ session, x, y }: Aim): Promise<Aim | undefined> {
    const scroll: Point = (await session.evaluate('({ x: scrollX, y: scrollY })')).value
    const inDocument = { x: Math.round(x + scroll.x), y: Math.round(y + scroll.y) }
    const { backendNodeId } = await session.send('DOM.getNodeForLocation', inDocument)
    const { node } = await session.send('DOM.describeNode', { backendNodeId })
    const frame = this.frameSessions().find(({ targetId }) => targetId === node.frameId)
    if (!frame || frame === session) return undefined

    const { model } = await session.send('DOM.getBoxModel', { backendNodeId })
    const [left = 0, top = 0] = model.content
    const [borderLeft = 0, , borderRight = 0] = model.border
    const isTransformed = Math.abs(borderRight - borderLeft - model.width) > 1
    return isTransformed ? undefined : { session: frame, x: x - left, y: y - top }
  }
}
