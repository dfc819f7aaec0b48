import { Component, type ReactNode } from 'react'
import type { TimelineAnchor, TimelineScroll } from './timeline-scroll.ts'

interface Props {
  /** A place is never carried over from one conversation to another. */
  namespace: string
  scroll: Pick<TimelineScroll, 'capture' | 'restore'>
  children: ReactNode
}

/** Keeps the reading position across each redraw of its children. Only a class can look at the page just before one. */
export class ReadingAnchorBoundary extends Component<Props> {
  override getSnapshotBeforeUpdate({ namespace }: Props): TimelineAnchor | null {
    return (namespace === this.props.namespace && this.props.scroll.capture()) || null
  }

  override componentDidUpdate(_props: Props, _state: unknown, anchor: TimelineAnchor | null): void {
    this.props.scroll.restore(anchor ?? undefined)
  }

  override render(): ReactNode {
    return this.props.children
  }
}
