import { createRoot } from 'react-dom/client'
import { RenderErrorBoundary, windowNavigation } from '../base/index.ts'
import { AppRoot } from './root/app-root.tsx'
import './root/frame.css'

function bootstrapWindow(container: HTMLElement): void {
  // Outside every view: a window that can't be drawn any more must still answer, or the application couldn't quit.
  window.desktop.onCloseRequested(windowNavigation.requestLeave)
  createRoot(container).render(
    <RenderErrorBoundary scope="app" title="应用界面暂时无法显示">
      <AppRoot />
    </RenderErrorBoundary>,
  )
}

const container = document.getElementById('root')
if (container) bootstrapWindow(container)
