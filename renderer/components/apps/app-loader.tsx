/*
 * Loads an app's page when it is first drawn, with a hint while that takes time and a reload
 * button if loading or drawing fails.
 */
import { Component, lazy, type ReactNode, Suspense, useState } from 'react'
import { Button, EmptyState } from '../../ui/index.ts'
import type { AppDefinition, AppPageProps } from './app-catalog.ts'

/** A lazy component remembers its failure, so each attempt gets a new one, inside a new boundary. */
export function AppLoader({ app, page }: { app: AppDefinition; page: AppPageProps }) {
  const anAttempt = (number: number) => ({ number, Page: lazy(async () => ({ default: await app.load() })) })
  // Kept in state, because a lazy component made anew in each render would be another type to
  // React, which would then throw away the page and its state.
  const [{ number, Page }, setAttempt] = useState(() => anAttempt(0))
  return (
    <AppErrorBoundary key={number} onReload={() => setAttempt(anAttempt(number + 1))}>
      <Suspense
        fallback={
          <p role="status" className="vrd-app-hint">
            正在加载…
          </p>
        }
      >
        <Page {...page} />
      </Suspense>
    </AppErrorBoundary>
  )
}

class AppErrorBoundary extends Component<{ onReload: () => void; children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }

  /**
   * Runs when the load is rejected and also when the page itself throws while rendering. Nothing
   * sets failed back; a new key replaces the whole boundary.
   */
  static getDerivedStateFromError() {
    return { failed: true }
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children
    return (
      <EmptyState role="alert" icon="CircleAlert" heading="此应用暂时无法显示。">
        <Button onClick={this.props.onReload}>重新加载</Button>
      </EmptyState>
    )
  }
}
