/*
 * Shows one granted sequence file read-only, as a map with footer and optional annotation panel or
 * as its source text. A single store is created here and handed to every part, which read their
 * state from it and call it to load, retry or cancel. Notices stand above either view, so problems
 * and progress stay visible when the mode changes.
 */
import { useMemo } from 'react'
import { createPortal } from 'react-dom'
import type { SequencePreviewGrant } from '../../../common/files/index.ts'
import { ErrorReportNotice, useOwnedStore, useStore } from '../../base/index.ts'
import { Button } from '../../ui/index.ts'
import { AnnotationPanel } from './annotation-panel.tsx'
import { SequenceFooter } from './sequence-footer.tsx'
import { SequenceMapArea } from './sequence-map-pane.tsx'
import { SequenceSource } from './sequence-source.tsx'
import { SequenceStore } from './sequence-store.ts'
import { SequenceToolbar } from './sequence-toolbar.tsx'
import { maxDrawnSegments, segmentsOf } from './sequence-window.ts'
import './sequence-preview.css'

interface LocalSequencePreviewProps {
  grant: SequencePreviewGrant
  /** Takes the toolbar, which otherwise stands at the top. */
  toolbarTarget?: Element | null
}

export function LocalSequencePreview({ grant, toolbarTarget }: LocalSequencePreviewProps) {
  const store = useOwnedStore(() => new SequenceStore({ desktop: window.desktop, grant }))
  const { mode, mapReady, loading, error, detailsOpen } = useStore(store)
  // Built once and placed in one of two spots. In a portal it still belongs to this React tree, so
  // its events bubble through here.
  const toolbar = <SequenceToolbar store={store} hasSource={grant.format !== 'snapgene'} />
  // False becomes undefined below, because React would write a false data attribute out as the
  // text "false". Source mode never counts as ready.
  const isReady = mapReady && !loading && !error && mode === 'sequence'

  return (
    <section className="vrd-sequence-preview" aria-label="只读序列预览" data-sequence-ready={isReady || undefined}>
      {toolbarTarget ? createPortal(toolbar, toolbarTarget) : toolbar}
      <SequenceNotices store={store} />
      {mode === 'source' ? (
        <SequenceSource store={store} />
      ) : (
        <>
          <div className="vrd-seq-body">
            <SequenceMapArea store={store} />
            {detailsOpen && <AnnotationPanel store={store} />}
          </div>
          <SequenceFooter store={store} />
        </>
      )}
    </section>
  )
}

function SequenceNotices({ store }: { store: SequenceStore }) {
  const { index, record, loading, error } = useStore(store)
  // All notes share one text, which is also the notice's key. The set drops a diagnostic that both
  // the index and the record carry.
  const notice = useMemo(() => {
    const notes = new Set([...(index?.diagnostics ?? []), ...(record?.diagnostics ?? [])])
    // Exactly the maximum adds no note. The message spells out its number, so it has to change
    // together with maxDrawnSegments.
    if (record && segmentsOf(record).length > maxDrawnSegments) {
      notes.add('当前区间图谱最多绘制 500 个注释片段，其他已载入注释仍可在详情中查看。')
    }
    return [...notes].join(' ')
  }, [index, record])

  // Retry is offered only when nothing is loading and cancel only while something is, so the two
  // buttons never show together.
  return (
    <>
      {notice && (
        <ErrorReportNotice flush noticeKey={notice}>
          {notice}
        </ErrorReportNotice>
      )}
      {error && (
        <ErrorReportNotice flush role="alert" noticeKey={error}>
          {error}
        </ErrorReportNotice>
      )}
      {/* Outside the notice, which can be dismissed: nothing else loads a file's only record again. */}
      {error && !loading && (
        <Button size="sm" variant="secondary" className="vrd-seq-retry" onClick={() => store.retry()}>
          重试
        </Button>
      )}
      {loading && (
        <div className="vrd-seq-loading" role="status">
          正在读取序列…
          <Button size="sm" onClick={() => store.cancel()}>
            取消
          </Button>
        </div>
      )}
    </>
  )
}
