/*
 * Replaces children that throw while drawing with a view that has a retry button and a report
 * number. The failed state comes first; once its view is in the document, the catch hook files the
 * report and moves the focus there. A retry only clears the state and draws the children again, so
 * a further throw takes the same path with a new number.
 */
import { Component, createRef, type ReactNode } from 'react'
import { newId } from '../../../lib/pure/clock.ts'
import { Button, EmptyState } from '../../ui/index.ts'
import { askDesktop } from '../ask-desktop.ts'
import './failures.css'

interface RenderErrorBoundaryProps {
  scope: 'app' | 'page' | 'literature' | 'plans' | 'home' | 'preview'
  title?: string
  /** False while the region's page is hidden. Showing it again retries. */
  active?: boolean
  /** A change retries. */
  resetKey?: unknown
  children: ReactNode
}

interface RenderErrorBoundaryState {
  failed: boolean
  reportId?: string
}

/** Keeps a failure to draw inside its region. What was thrown may hold the user's text, so it is never reported. */
export class RenderErrorBoundary extends Component<RenderErrorBoundaryProps, RenderErrorBoundaryState> {
  override state: RenderErrorBoundaryState = { failed: false }
  private readonly failureView = createRef<HTMLElement>()

  static getDerivedStateFromError(): RenderErrorBoundaryState {
    // Clears the number as well, so that a repeated failure doesn't show the previous one while
    // its own is still to be made.
    return { failed: true, reportId: undefined }
  }

  override componentDidCatch(): void {
    const id = newId()
    const code = 'RENDER_FAILED'
    const report = { id, message: code, errorCode: code, module: `renderer.${this.props.scope}`, stage: 'render' }
    this.setState({ reportId: id })
    // React calls this after the commit, so the ref already points to the failure view. A hidden
    // region must not pull the focus away from the page in use; an omitted `active` counts as
    // shown.
    if (this.props.active !== false) this.failureView.current?.focus()
    void askDesktop(() => window.desktop.reportError(report))
  }

  override componentDidUpdate(before: RenderErrorBoundaryProps, stateBefore: RenderErrorBoundaryState): void {
    // A failure that came with this very change was the retry.
    if (!this.state.failed || !stateBefore.failed) return
    const shownAgain = before.active === false && this.props.active !== false
    // The keys are compared by identity: an object built anew on each render would count as a
    // change every time and set off a retry.
    if (shownAgain || before.resetKey !== this.props.resetKey) this.retry()
  }

  /**
   * An arrow function keeps `this` when the button calls it as a handler.
   */
  private readonly retry = () => this.setState({ failed: false, reportId: undefined })

  override render(): ReactNode {
    const { scope, title, active, children } = this.props
    if (!this.state.failed) return children
    const region = scope === 'preview' ? '预览' : '此区域'
    return (
      <EmptyState
        ref={this.failureView}
        role="alert"
        tabIndex={-1}
        hidden={active === false}
        data-render-error={scope}
        icon="CircleAlert"
        heading={title ?? `${region}暂时无法显示`}
      >
        <p>请重试打开。重新打开后将尝试恢复已保存的内容。</p>
        <Button onClick={this.retry}>重新打开{region}</Button>
        {this.state.reportId && <small>报错编号：{this.state.reportId}</small>}
      </EmptyState>
    )
  }
}
