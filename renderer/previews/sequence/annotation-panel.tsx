/*
 * Lists the annotations of the loaded record beside the map, narrowed by a filter, and selects the
 * one that is clicked. The filter text and the selection live in the store, so the panel can be
 * closed and opened without losing them. List and filter are deferred while the selection isn't,
 * so a click is marked without waiting for a long list.
 */
import { memo, useDeferredValue } from 'react'
import type { SequenceAnnotation } from '../../../common/files/index.ts'
import { useStore } from '../../base/index.ts'
import { classNames, SearchInput } from '../../ui/index.ts'
import type { SequenceStore } from './sequence-store.ts'

/**
 * A numeric strand finds its word because property keys are strings, which is also why -1 needs
 * quotes.
 */
const strandWords = { 1: '正向', '-1': '反向', 0: '无方向' }

export function AnnotationPanel({ store }: { store: SequenceStore }) {
  const { record, annotationFilter, selection } = useStore(store)
  // Two thousand entries take several frames, which the map and the filter field need not wait for.
  const annotations = useDeferredValue(record?.annotations, []) ?? []
  const wanted = useDeferredValue(annotationFilter).toLowerCase()
  // Name and type are joined, so a filter can match either, and an empty one matches every entry.
  const listed = annotations.filter(({ name, type }) => `${name} ${type}`.toLowerCase().includes(wanted))

  return (
    <aside className="vrd-seq-details" aria-label="序列注释">
      <SearchInput
        aria-label="筛选注释"
        placeholder="筛选注释"
        value={annotationFilter}
        onChange={event => store.change({ annotationFilter: event.target.value })}
      />
      <div>
        {record?.annotations.length === 0 && <p>此记录没有可显示的注释。</p>}
        {listed.map(each => (
          <Annotation key={each.id} store={store} annotation={each} selected={each.id === selection?.featureId} />
        ))}
      </div>
    </aside>
  )
}

interface AnnotationProps {
  store: SequenceStore
  annotation: SequenceAnnotation
  /**
   * A boolean instead of the selected id, so that a new selection re-renders just the entries it
   * changes.
   */
  selected: boolean
}

const Annotation = memo(function Annotation({ store, annotation, selected }: AnnotationProps) {
  const { name, type, ranges, location, diagnostic, attributes } = annotation
  // Strands 1, 1 and -1 give two words, not three. Without ranges the text is empty, and the
  // position is shown as uncertain.
  const strands = [...new Set(ranges.map(range => strandWords[range.strand]))].join(' / ')
  return (
    <div className={classNames('vrd-seq-annotation', selected && 'selected')}>
      <button type="button" onClick={() => store.chooseAnnotation(annotation)}>
        {name}
      </button>
      <p>{`${type} · ${strands || '位置不确定'}`}</p>
      <p>{location}</p>
      {diagnostic && <p className="vrd-seq-diagnostic">{diagnostic}</p>}
      {Object.entries(attributes).map(([attribute, values]) => (
        <p key={attribute}>
          <b>{attribute}</b>
          {`: ${values.join('; ')}`}
        </p>
      ))}
    </div>
  )
})
