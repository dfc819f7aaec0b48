/*
 * Sums up the loaded record below the map: its kind, total length and selection, plus controls for
 * moving through a sequence too long to load at once. Positions are stored from 0 with an
 * exclusive end and shown from 1, so only starts are shifted by one. The controls just ask the
 * store for another window, and the new record it publishes updates the footer.
 */
import { useId } from 'react'
import { type SequenceKind, type SequenceRecord, sequenceWindowLength } from '../../../common/files/index.ts'
import { useStore } from '../../base/index.ts'
import { IconButton, Input, isEnter } from '../../ui/index.ts'
import type { SequenceStore } from './sequence-store.ts'

const kindWords: Record<SequenceKind, { label: string; unit: string }> = {
  dna: { label: 'DNA', unit: 'bp' },
  rna: { label: 'RNA', unit: 'nt' },
  protein: { label: '蛋白', unit: 'aa' },
  ambiguous: { label: '类型不确定', unit: '字符' },
}

export function SequenceFooter({ store }: { store: SequenceStore }) {
  const { record, selection } = useStore(store)
  if (!record) return null
  const { label, unit } = kindWords[record.kind]
  // A selection from 0 to 10 reads 1–10. One from 90 to 5 has its end before its start, so it
  // reads 91–5 and is marked as crossing the origin.
  return (
    <footer className="vrd-seq-footer">
      <span>{`${label} · ${record.length.toLocaleString('zh-CN')} ${unit}`}</span>
      {record.length > sequenceWindowLength && <WindowGroup store={store} record={record} />}
      {selection && (
        <span>{`选区 ${selection.start + 1}–${selection.end}${selection.end < selection.start ? '（跨原点）' : ''}`}</span>
      )}
    </footer>
  )
}

function WindowGroup({
  store,
  record: { offset, length, sequence },
}: {
  store: SequenceStore
  record: SequenceRecord
}) {
  // The field holds text while the user types, and nothing is loaded until Enter or the jump
  // button.
  const { windowField, loading } = useStore(store)
  const fieldId = useId()
  // Less than a full window before this one, the step back stops at 0.
  const previous = Math.max(0, offset - sequenceWindowLength)
  // A start at or beyond the length would hold no letters, so the forward button is disabled
  // there. In a sequence of exactly two windows, that is already the case on the second.
  const next = offset + sequenceWindowLength
  return (
    <div className="vrd-seq-window">
      <IconButton
        icon="ChevronLeft"
        label="上一区间"
        focusableWhenDisabled
        disabled={loading || offset === 0}
        onClick={() => store.loadWindow(previous)}
      />
      <label htmlFor={fieldId}>区间 </label>
      <Input
        id={fieldId}
        type="number"
        aria-label="区间起点"
        min={1}
        max={length}
        value={windowField}
        onChange={event => store.change({ windowField: event.target.value })}
        onKeyDown={event => isEnter(event) && store.jumpToWindowField()}
      />
      <span>–{offset + sequence.length}</span>
      <IconButton
        icon="ArrowRight"
        label="跳转区间"
        focusableWhenDisabled
        disabled={loading}
        onClick={() => store.jumpToWindowField()}
      />
      <IconButton
        icon="ChevronRight"
        label="下一区间"
        focusableWhenDisabled
        disabled={loading || next >= length}
        onClick={() => store.loadWindow(next)}
      />
    </div>
  )
}
