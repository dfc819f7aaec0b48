/*
 * Shows a record's source text one page at a time. The text and the pager both hang on the store's
 * sourcePage, which showSource clears before it asks for another page, so both are empty or absent
 * until the answer arrives. Paging moves by byte offsets, and the page itself carries the offset
 * and total that the pager counts from.
 */
import { sequenceSourcePageBytes as pageBytes, type SequenceSourcePage } from '../../../common/files/index.ts'
import { useStore } from '../../base/index.ts'
import { IconButton } from '../../ui/index.ts'
import type { SequenceStore } from './sequence-store.ts'

export function SequenceSource({ store }: { store: SequenceStore }) {
  const { sourcePage } = useStore(store)
  return (
    <>
      {/* biome-ignore lint/a11y: the keyboard scrolls it, and a region that takes the focus needs a name. */}
      <pre className="vrd-seq-source" role="region" aria-label="只读序列源码" tabIndex={0}>
        {sourcePage?.text}
      </pre>
      {sourcePage && <SourcePager store={store} page={sourcePage} />}
    </>
  )
}

function SourcePager({ store, page: { offset, total } }: { store: SequenceStore; page: SequenceSourcePage }) {
  const { loading } = useStore(store)
  // The last page may be short, so the end stops at the total. An offset of 0 and a total of 5
  // give "1–5 / 5", and since end equals total there is no next page. Otherwise end is also the
  // offset of the next page.
  const end = Math.min(offset + pageBytes, total)
  return (
    <footer className="vrd-seq-footer">
      <IconButton
        icon="ChevronLeft"
        label="上一段源码"
        focusableWhenDisabled
        disabled={loading || offset === 0}
        onClick={() => store.showSource(Math.max(0, offset - pageBytes))}
      />
      <span>{`字节 ${offset + 1}–${end} / ${total}`}</span>
      <IconButton
        icon="ChevronRight"
        label="下一段源码"
        focusableWhenDisabled
        disabled={loading || end === total}
        onClick={() => store.showSource(end)}
      />
    </footer>
  )
}
