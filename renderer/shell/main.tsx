import { createRoot } from 'react-dom/client'
import { RenderErrorBoundary } from '../base/index.ts'
import { AppRoot } from './root/app-root.tsx'
import './root/frame.css'

function bootstrapWindow(container: HTMLElement): void {
  createRoot(container).render(
    <RenderErrorBoundary scope="app" title="应用界面暂时无法显示">
      <AppRoot />
    </RenderErrorBoundary>,
  )
}

const container = document.getElementById('root')
if (container) bootstrapWindow(container)
