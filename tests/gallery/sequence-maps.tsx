/*
 * Shows the sequence map viewer with a plasmid, a short sequence, a window on a long record, a
 * protein and a layout of the caller's own. All of them go through Sample, which adds the heading
 * and tools, and prints the selection the viewer reports. Search text, match count and a held
 * selection live in the component that needs them and come down as props.
 */
import { type ReactNode, useRef, useState } from 'react'
import {
  CircularMap,
  LinearMap,
  type ReportedSelection,
  type SequenceMapInputs,
  SequenceMapViewer,
  SequenceWindowOffsetContext,
} from '../../renderer/previews/sequence-map/index.ts'
import { Button, SearchInput, Section } from '../../renderer/ui/index.ts'
import { longRecord, oligo, plasmid, protein } from './sequence-samples.ts'

export function SequenceMaps() {
  return (
    <>
      <Plasmid />
      <Sample heading="短序列" {...oligo} />
      <RecordWindow />
      <Sample heading="蛋白" {...protein} viewer="linear" style={{ height: 240 }} />
      <OwnLayout />
    </>
  )
}

function Plasmid() {
  const [query, setQuery] = useState('GGATNC')
  // Filled from the viewer's search callback, so the count follows what the viewer found for the
  // current query.
  const [matches, setMatches] = useState(0)
  return (
    <Sample
      heading="质粒"
      {...plasmid}
      search={{ query }}
      onSearch={results => setMatches(results.length)}
      style={{ height: 560 }}
      tools={
        <>
          <SearchInput aria-label="搜索序列" value={query} onChange={event => setQuery(event.target.value)} />
          <span>{matches} 处匹配</span>
        </>
      }
    />
  )
}

/** As the file preview uses the viewer: the caller holds the selection, and takes over no bare caret. */
function RecordWindow() {
  // Undefined means no selection. The viewer works in window positions, from zero, while the
  // button names record positions: start 7005 + 10,000 + 1 is 17006, and end 7030 + 10,000 is
  // 17030.
  const [selection, setSelection] = useState<SequenceMapInputs['selection']>()
  return (
    <SequenceWindowOffsetContext value={10_000}>
      <Sample
        heading="长记录的一个区间"
        {...longRecord}
        viewer="linear"
        showComplement={false}
        copyEvent={null}
        selectAllEvent={null}
        selection={selection}
        onSelection={({ start, end, clockwise }) => start !== end && setSelection({ start, end, clockwise })}
        tools={
          <>
            <Button onClick={() => setSelection({ start: 7005, end: 7030 })}>选中 17006–17030</Button>
            <Button onClick={() => setSelection(undefined)}>清除选区</Button>
          </>
        }
      />
    </SequenceWindowOffsetContext>
  )
}

function OwnLayout() {
  // The refs sit on the wrapping divs and also go to the viewer, which could not otherwise know
  // where the caller put the two maps. Both hooks run on every render in the same order.
  const refs = { circular: useRef<HTMLDivElement>(null), linear: useRef<HTMLDivElement>(null) }
  return (
    <Sample heading="自定义布局，缩小" {...plasmid} enzymes={[]} zoom={{ linear: 5 }} refs={refs}>
      {({ circularProps, linearProps }) => (
        <>
          <div ref={refs.linear} style={{ width: '60%' }}>
            <LinearMap {...linearProps} />
          </div>
          <div ref={refs.circular} style={{ width: '40%' }}>
            <CircularMap {...circularProps} />
          </div>
        </>
      )}
    </Sample>
  )
}

/**
 * The remaining inputs are spread after the default style, so a sample's own style replaces the
 * 400 height whole. They come before onSelection, so the handler here wins and must pass the
 * report on.
 */
function Sample({ heading, tools, ...inputs }: SequenceMapInputs & { heading: string; tools?: ReactNode }) {
  const [reported, setReported] = useState<ReportedSelection>()
  return (
    <Section heading={heading}>
      <div className="gallery-row">
        {tools}
        <output>{reported ? describe(reported) : '没有选区'}</output>
      </div>
      <SequenceMapViewer
        style={{ height: 400 }}
        {...inputs}
        onSelection={selection => {
          // Kept before the caller is told, so the line above the map shows a bare caret even
          // where RecordWindow declines to take it over.
          setReported(selection)
          inputs.onSelection?.(selection)
        }}
      />
    </Section>
  )
}

function describe({ start, end, clockwise, length, type, name }: ReportedSelection): string {
  // Start 12, end 32, clockwise, length 20 and no type or name gives `12→32 (20)`; filter drops
  // the missing parts, so no stray spaces remain.
  return [`${start}${clockwise ? '→' : '←'}${end}`, `(${length})`, type, name].filter(Boolean).join(' ')
}
