import { useState } from 'react'
import type { LocalPreviewState, LocalPreviewTarget } from '../../../common/files/index.ts'
import { ErrorReportNotice, useOwnedStore, useStore } from '../../base/index.ts'
import type { OpenFile } from '../../ui/index.ts'
import { PreviewOpening } from './preview-opening.ts'
import './embedded-web-preview.css'

interface EmbeddedWebPreviewProps {
  /** With another stamp, as after a save, the page is loaded anew. */
  target: Extract<LocalPreviewTarget, { kind: 'localHtml' }>
  /** For a link to another page of the project. */
  onFile: OpenFile
}

/** A project's HTML file as a live page. A link to a website is followed in the same place. */
export function EmbeddedWebPreview({ target, onFile }: EmbeddedWebPreviewProps) {
  const [website, setWebsite] = useState<LocalPreviewTarget>()
  const shown = website ?? target
  const onLink = (link: LocalPreviewTarget) => (link.kind === 'website' ? setWebsite(link) : onFile(link.path))
  return <OpenPage key={JSON.stringify(shown)} target={shown} path={target.path} onLink={onLink} />
}

interface OpenPageProps {
  target: LocalPreviewTarget
  path: string
  onLink: (target: LocalPreviewTarget) => void
}

function OpenPage({ target, path, onLink }: OpenPageProps) {
  const opening = useOwnedStore(() => new PreviewOpening({ desktop: window.desktop, target, onLink }))
  const { page, openError } = useStore(opening)
  const error = openError ?? page?.error
  const isShown = page && !page.loading && !error

  return (
    <section className="vrd-pane vrd-browser-preview" data-previewed-path={isShown ? path : undefined}>
      {error && (
        <ErrorReportNotice flush role="alert" className="vrd-browser-error" noticeKey={error}>
          {error}
        </ErrorReportNotice>
      )}
      {page && <ResourceFailureNotice {...page} />}
      <div ref={opening.placeholder} className="vrd-browser-surface" />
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
