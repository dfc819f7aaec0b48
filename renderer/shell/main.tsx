import './first-frame.ts'
import { createRoot } from 'react-dom/client'
import { RenderErrorBoundary, windowNavigation } from '../base/index.ts'
import { calmCaret } from './calm-caret.ts'
import { AppRoot } from './root/app-root.tsx'
import { lazyPage } from './root/lazy-page.tsx'
import './root/frame.css'

const QaRunPanel = lazyPage(async () => {
  // Most builds have no QA, so the first page doesn't wait for it.
  await new Promise(resolve => requestIdleCallback(resolve))
  return (await import('../account/index.ts')).loadQaRunPanel()
})

function bootstrapWindow(container: HTMLElement): void {
  // Outside every view: a window that can't be drawn any more must still answer, or the application couldn't quit.
  window.desktop.onCloseRequested(windowNavigation.requestLeave)
  createRoot(container).render(
    <RenderErrorBoundary scope="app" title="应用界面暂时无法显示">
      <AppRoot />
      <QaRunPanel />
    </RenderErrorBoundary>,
  )
}

const container = document.getElementById('root')
if (container) bootstrapWindow(container)
calmCaret()
