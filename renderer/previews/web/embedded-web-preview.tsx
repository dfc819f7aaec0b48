/*
 * Shows a local HTML file or a website in a pane, together with its errors and the resources that
 * failed to load. The component draws no page itself: it gives the store a placeholder element,
 * and the store asks the desktop to lay the page over it. Targets go into the store through an
 * effect, and the page's state comes back through the store to choose the notices and the reload
 * button.
 */
import { useEffect } from 'react'
import type { LocalPreviewState, LocalPreviewTarget } from '../../../common/files/index.ts'
import { ErrorReportNotice, useOwnedStore, useStableCallback, useStore } from '../../base/index.ts'
import { Button, type OpenFile } from '../../ui/index.ts'
import { WebPreviewStore } from './web-preview-store.ts'
import { WebsiteToolbar } from './website-toolbar.tsx'
import './embedded-web-preview.css'

interface EmbeddedWebPreviewProps {
  /** With another stamp, as after a save, the page is loaded anew. */
  target: LocalPreviewTarget
  /** For a link to another page of the project. */
  onFile: OpenFile
}

/** A project's HTML file or a website as a live page. A link to a website is followed in the same place. */
export function EmbeddedWebPreview({ target, ...props }: EmbeddedWebPreviewProps) {
  // The store keeps the callback it was built with, so it gets a stable one instead of a prop that
  // may differ at the next render.
  const onFile = useStableCallback(props.onFile)
  const store = useOwnedStore(() => new WebPreviewStore({ desktop: window.desktop, onFile }))
  const { id, page, openError, stopped } = useStore(store)
  // This runs after the placeholder is mounted, which the store needs to open anything. A new
  // target object with the same content opens nothing, as the store compares content.
  useEffect(() => store.show(target), [store, target])
  // A failure to open comes before an error that the page itself reports.
  const error = openError ?? page?.error
  // Left undefined while the page loads or has an error, so the attribute appears only once a
  // local file's page has loaded.
  const shownPath = target.kind === 'localHtml' && page && !page.loading && !error ? target.path : undefined

  return (
    <section className="vrd-pane vrd-browser-preview" data-previewed-path={shownPath}>
      {target.kind === 'website' && <WebsiteToolbar store={store} />}
      {error && (
        <ErrorReportNotice flush role="alert" className="vrd-browser-error" noticeKey={`${id} ${error}`}>
          {error}
        </ErrorReportNotice>
      )}
      {page && <ResourceFailureNotice key={id} {...page} />}
      <div ref={store.placeholder} className="vrd-browser-surface">
        {stopped && (
          <Button variant="secondary" onClick={() => store.reload()}>
            重新加载
          </Button>
        )}
      </div>
    </section>
  )
}

/**
 * The first failure's summary speaks for all, and the rest wait in the folded list. The notice's
 * key is made of each failure's path, code and status, so it changes when the set of failures
 * does.
 */
function ResourceFailureNotice({
  resourceFailures: failures,
  resourceFailuresTruncated: truncated,
}: LocalPreviewState) {
  const [first] = failures
  if (!first) return null
  return (
    <ErrorReportNotice
      flush
      role="alert"
      className="vrd-browser-error vrd-resource-notice"
      noticeKey={JSON.stringify(failures.map(({ path, code, status }) => [path, code, status]))}
    >
      {first.summary}
      <details className="vrd-resource-details">
        <summary>{`失败资源列表（${failures.length}${truncated ? '+' : ''}）`}</summary>
        <ul aria-label="失败资源列表">
          {failures.map(({ kind, path, status, code, reason }) => (
            <li key={`${status} ${code} ${path}`}>
              <p className="vrd-resource-path">
                {kind} <code>{path}</code> HTTP {status}
              </p>
              {reason}
            </li>
          ))}
        </ul>
        {truncated && <p>仅保留前 {failures.length} 个失败项。</p>}
      </details>
    </ErrorReportNotice>
  )
}
