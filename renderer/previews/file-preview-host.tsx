import { useEffect, useRef } from 'react'
import { isLaidOut, RenderErrorBoundary } from '../base/index.ts'
import { classNames } from '../ui/index.ts'
import { chooseViewer, type Viewer } from './choose-viewer.ts'
import { FilePreview, type FilePreviewProps } from './file-preview.tsx'

const checkIntervalMs = 100

/** Keeps a viewer's failure inside, and carries `data-previewed-path` once the content is really on the screen. */
export function FilePreviewHost(props: FilePreviewProps) {
  const { path, kind, text, dataURL } = props.file
  const viewer = chooseViewer(props.file)
  const host = useRef<HTMLDivElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: new bytes under the same path must appear anew.
  useEffect(() => {
    const element = host.current
    if (!element) return
    const timer = setInterval(() => {
      if (!isLaidOut(element)) return
      const ready = !element.querySelector('[data-render-error]') && showsContent(element, viewer, text)
      if (ready) element.dataset.previewedPath = path
      else delete element.dataset.previewedPath
      // A sequence's mark comes and goes with the windows that it loads.
      if (ready && viewer !== 'sequence') clearInterval(timer)
    }, checkIntervalMs)
    return () => {
      clearInterval(timer)
      delete element.dataset.previewedPath
    }
  }, [path, viewer, text, dataURL])

  return (
    <div ref={host} className={classNames('vrd-preview-host', kind === 'image' && 'vrd-local-image-host')}>
      <RenderErrorBoundary scope="preview" resetKey={path}>
        <FilePreview {...props} />
      </RenderErrorBoundary>
    </div>
  )
}

function showsContent(host: HTMLElement, viewer: Viewer, text: string): boolean {
  switch (viewer) {
    case 'sequence':
      return host.querySelector('[data-sequence-ready="true"]') !== null
    case 'image':
      return [...host.querySelectorAll('img')].some(image => image.complete && image.naturalWidth > 0)
    case 'audio':
    case 'video':
      return (host.querySelector(viewer)?.readyState ?? 0) >= HTMLMediaElement.HAVE_CURRENT_DATA
    case 'pdf':
      return host.querySelector('[data-pdf-ready="true"]') !== null && !host.querySelector('[role="alert"]')
    case 'structure':
      return false
    // Reading its text back would copy all of it.
    case 'largeText':
      return true
    default:
      return !text || Boolean(host.textContent)
  }
}
