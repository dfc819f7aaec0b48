import { useState } from 'react'
import type { LocalPreviewState, LocalPreviewTarget } from '../../../common/files/index.ts'
import { ErrorReportNotice, useOwnedStore, useStore } from '../../base/index.ts'
import { Button, type OpenFile } from '../../ui/index.ts'
import { PreviewOpening } from './preview-opening.ts'
import { WebsiteToolbar } from './website-toolbar.tsx'
import './embedded-web-preview.css'

interface EmbeddedWebPreviewProps {
  /** With another stamp, as after a save, a page is loaded anew. */
  target: LocalPreviewTarget
  /** For a link to another page of the project. */
  onFile: OpenFile
}

/** A project's HTML file, or a website, as a live page. A link to a website is followed in the same place. */
export function EmbeddedWebPreview({ target, onFile }: EmbeddedWebPreviewProps) {
  const [visit, setVisit] = useState<Visit>({ loads: 0 })
  const shown = visit.website ?? target
  const open = (website = visit.website) => setVisit({ website, loads: visit.loads + 1 })
  const onLink = (link: LocalPreviewTarget) => (link.kind === 'website' ? open(link) : onFile(link.path))
  return <OpenPage key={JSON.stringify([shown, visit.loads])} {...{ target, shown, onLink }} onReload={() => open()} />
}

interface Visit {
  website?: LocalPreviewTarget
  loads: number
}

interface OpenPageProps {
  target: LocalPreviewTarget
  /** Where the preview has got to from there. */
  shown: LocalPreviewTarget
  onLink: (target: LocalPreviewTarget) => void
  onReload: () => void
}

function OpenPage({ target, shown, onLink, onReload }: OpenPageProps) {
  const opening = useOwnedStore(() => new PreviewOpening({ desktop: window.desktop, target: shown, onLink }))
  const { page, openError, stopped = false } = useStore(opening)
  const error = openError ?? page?.error
  const isShown = target.kind === 'localHtml' && page && !page.loading && !error

  return (
    <section className="vrd-pane vrd-browser-preview" data-previewed-path={isShown ? target.path : undefined}>
      {target.kind === 'website' && shown.kind === 'website' && (
        <WebsiteToolbar
          {...{ url: shown.url, page, stopped, onReload }}
          onStep={direction => opening.step(direction)}
          onStop={() => opening.stop()}
          onAddress={text => opening.goTo(text)}
        />
      )}
      {error && (
        <ErrorReportNotice flush role="alert" className="vrd-browser-error" noticeKey={error}>
          {error}
        </ErrorReportNotice>
      )}
      {page && <ResourceFailureNotice {...page} />}
      <div ref={opening.placeholder} className="vrd-browser-surface">
        {stopped && <Button onClick={onReload}>重新加载</Button>}
      </div>
    </section>
  )
}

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
