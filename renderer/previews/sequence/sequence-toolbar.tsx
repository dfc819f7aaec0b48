/*
 * Draws the preview's controls and turns their events into calls on the store. No component here
 * keeps state of its own: each reads the store and enables its buttons from what it finds there.
 * Search and map controls appear in sequence mode alone, while the record picker stays in both
 * modes. Buttons that start another read are mostly held back while one is loading, since a new
 * request would cancel it.
 */
import { maxSequenceQueryLength } from '../../../common/files/index.ts'
import { useStore } from '../../base/index.ts'
import { IconButton, Input, isEnter, NativeSelect } from '../../ui/index.ts'
import { RecordPicker } from './record-picker.tsx'
import type { SequenceStore } from './sequence-store.ts'
import { allowsMapViews, effectiveView, type MapView } from './sequence-window.ts'

export function SequenceToolbar({ store, hasSource }: { store: SequenceStore; hasSource: boolean }) {
  const { mode, recordId, loading } = useStore(store)
  // The source button waits for a recordId, which showSource sends with its request. The sequence
  // button stays usable while loading, so a slow source page can be left.
  return (
    <div className="vrd-seq-toolbar" role="toolbar" aria-label="序列工具栏">
      <RecordPicker store={store} />
      {hasSource && (
        <div className="vrd-segmented vrd-seq-segments">
          <button type="button" aria-pressed={mode === 'sequence'} onClick={() => store.showSequence()}>
            序列
          </button>
          <button
            type="button"
            aria-pressed={mode === 'source'}
            disabled={!recordId || loading}
            onClick={() => store.showSource()}
          >
            源码
          </button>
        </div>
      )}
      {mode === 'sequence' && (
        <>
          <SearchGroup store={store} />
          <MapControls store={store} />
        </>
      )}
    </div>
  )
}

function SearchGroup({ store }: { store: SequenceStore }) {
  const { record, query, matches, matchNumber, truncated, loading } = useStore(store)
  // Stepping divides by the number of matches, so it must stay off when there are none.
  const cannotStep = loading || matches.length === 0
  // Enter checks for loading itself, as the field stays open for typing; runSearch returns early
  // if there is no record. The counter adds 1 to the index, so the first of two matches reads
  // "1/2", with a plus sign if the host cut the list short.
  return (
    <div className="vrd-seq-search">
      <Input
        aria-label="搜索当前序列"
        placeholder="搜索序列"
        spellCheck={false}
        maxLength={maxSequenceQueryLength}
        value={query}
        onChange={event => store.setQuery(event.target.value)}
        onKeyDown={event => isEnter(event) && !loading && store.runSearch()}
      />
      <IconButton
        icon="Search"
        label="精确搜索当前记录"
        disabled={loading || !record || !query}
        onClick={() => store.runSearch()}
      />
      <span aria-live="polite">
        {matches.length > 0 ? `${matchNumber + 1}/${matches.length}${truncated ? '+' : ''}` : '0'}
      </span>
      <IconButton icon="ChevronUp" label="上一处匹配" disabled={cannotStep} onClick={() => store.stepMatch(-1)} />
      <IconButton icon="ChevronDown" label="下一处匹配" disabled={cannotStep} onClick={() => store.stepMatch(1)} />
    </div>
  )
}

function MapControls({ store }: { store: SequenceStore }) {
  const { record, view, mapSize, mapReady, detailsOpen, selection, copied, loading } = useStore(store)
  const hasViews = allowsMapViews(record)
  // The list shows the view in effect, not the stored choice: with 'both' chosen in a narrow area
  // it reads as linear. Without map views, linear is the one option and the list is disabled.
  // Copying waits until the map is drawn and needs a selection whose start and end differ; an end
  // below the start is allowed, as it runs through the origin.
  return (
    <div className="vrd-seq-map-controls">
      <NativeSelect
        aria-label="图谱视图"
        disabled={!hasViews}
        value={effectiveView(view, record, mapSize.width)}
        onChange={event => store.change({ view: event.target.value as MapView })}
      >
        <option value="linear">线性</option>
        {hasViews && <option value="circular">环形</option>}
        {hasViews && <option value="both">组合</option>}
      </NativeSelect>
      <IconButton
        icon="List"
        label="注释详情"
        aria-pressed={detailsOpen}
        onClick={() => store.change({ detailsOpen: !detailsOpen })}
      />
      <IconButton
        icon={copied ? 'Check' : 'Copy'}
        label={copied ? '已复制序列' : '复制选中序列'}
        disabled={loading || !mapReady || !selection || selection.start === selection.end}
        onClick={() => store.copySelection()}
      />
    </div>
  )
}
