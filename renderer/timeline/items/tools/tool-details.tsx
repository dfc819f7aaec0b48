/*
 * Draws the opened body of an item. An item with a card gets its collaboration sections, labelled
 * fields and produced files, with the raw record folded away at the end; any other item gets its
 * files or else its raw text. Both ways take the raw text from the same helper and share the copy
 * button, the scrolling text box and the note on the display limit. The only state kept here is
 * whether the fold is open.
 */
import { useState } from 'react'
import type { CollabToolCall, DisplayItem } from '../../../../common/conversation/index.ts'
import { Button, type ButtonProps, Icon, type OpenFile } from '../../../ui/index.ts'
import { longestDetail } from '../item-summary.ts'
import './tool-details.css'

interface DetailsProps {
  item: DisplayItem
  onFile?: OpenFile
}

/**
 * `||` rather than `??`, so that an empty detail falls back to the text as well.
 */
const rawTextOf = ({ detail, text }: DisplayItem) => detail || text

/** What a tool received and returned, the readable first and the raw record last. */
export function ToolDetails({ item, onFile }: DetailsProps) {
  const fields = item.toolDisplay?.fields ?? []
  return (
    <div className="vrd-tool-details">
      {item.collabToolCall && <CollabToolDetails details={item.collabToolCall} />}
      {fields.length > 0 && (
        <dl className="vrd-tool-fields">
          {fields.map(({ label, value }, position) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: Labels may repeat, and a field keeps its place.
            <div key={position}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
      <ProducedFiles item={item} onFile={onFile} />
      <TechnicalDetails text={rawTextOf(item)} />
    </div>
  )
}

function TechnicalDetails({ text }: { text: string }) {
  // The browser opens and closes the element itself, and this state follows it for the sake of
  // `data-keeps-turn`. When closed, the attribute has to be undefined to disappear, because React
  // would write a false data attribute out as the word "false".
  const [open, setOpen] = useState(false)
  return (
    <details
      className="vrd-tool-technical"
      data-keeps-turn={open || undefined}
      onToggle={event => setOpen(event.currentTarget.open)}
    >
      <summary>
        <Icon name="ChevronRight" size={14} />
        技术详情
      </summary>
      <CopyDetailButton text={text}>复制技术详情</CopyDetailButton>
      <DetailText text={text || '此项未提供可展示的详细内容。'} />
      <LimitNote text={text} />
    </details>
  )
}

/** For an item that has no card. */
export function PlainDetails({ item, onFile }: DetailsProps) {
  // Files take the place of the text box, but the copy button and the limit note still go by the
  // raw text. The placeholder is passed to the box alone, so it isn't what gets copied.
  const raw = rawTextOf(item)
  return (
    <>
      <CopyDetailButton text={raw}>复制</CopyDetailButton>
      {item.files?.length ? (
        <ProducedFiles item={item} onFile={onFile} />
      ) : (
        <DetailText text={raw || '此项未提供可展示的详细内容。'} />
      )}
      <LimitNote text={raw} />
    </>
  )
}

/**
 * Gives undefined for an item without files, which React draws as nothing. The paths serve as
 * keys, so they have to differ within one item.
 */
function ProducedFiles({ item, onFile }: DetailsProps) {
  return item.files?.map(({ path, diff }) => (
    <div key={path} className="vrd-tool-file">
      <Button variant="secondary" size="sm" className="vrd-button" title={path} onClick={() => onFile?.(path)}>
        <span>{path}</span>
      </Button>
      <DetailText text={diff || '未提供差异内容。'} />
    </div>
  ))
}

/**
 * `summary` is shown when the record's source is a summary, with or without a text; `missing`
 * stands in for a text that isn't there.
 */
const collabTexts = {
  input: { label: '输入', summary: '该记录仅保存了部分输入字段。', missing: '该记录未保存输入参数。' },
  output: {
    label: '返回值',
    summary: '该记录仅保存了返回状态摘要，未保存原始返回值。',
    missing: '该记录未保存原始返回值。',
  },
}

function CollabToolDetails({ details }: { details: CollabToolCall }) {
  return (
    <div className="vrd-collab-tool-details">
      <CollabSection details={details} side="input" />
      <CollabSection details={details} side="output" />
    </div>
  )
}

function CollabSection({ details, side }: { details: CollabToolCall; side: 'input' | 'output' }) {
  const { text, source, truncated } = details[side]
  const { label, summary, missing } = collabTexts[side]
  // Only the output can be awaited. An empty input reads as missing even while the call is
  // pending.
  const isAwaited = side === 'output' && details.pending
  return (
    <section aria-label={label}>
      <header>
        <b>{label}</b>
        {text && (
          <CopyDetailButton text={text} aria-label={`复制${label}`}>
            复制
          </CopyDetailButton>
        )}
      </header>
      {source === 'summary' && <p className="vrd-collab-tool-note">{summary}</p>}
      {text ? (
        <DetailText text={text} />
      ) : (
        <p className="vrd-collab-tool-note">{isAwaited ? '执行中，等待返回…' : missing}</p>
      )}
      {truncated && <p className="vrd-collab-tool-note">内容较长，当前显示和复制前 100,000 个字符。</p>}
    </section>
  )
}

function DetailText({ text }: { text: string }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: It scrolls, so the keyboard has to reach it.
    <pre className="vrd-detail-text" tabIndex={0}>
      {text}
    </pre>
  )
}

function LimitNote({ text }: { text: string }) {
  // At exactly the limit there is no telling a whole text from a cut one, so the note says "may".
  // Below it the result is false, which React draws as nothing.
  return text.length >= longestDetail && <small>内容达到显示上限，可能已截断。</small>
}

/**
 * The fixed props follow the spread, so a caller can add a label or children but can't replace the
 * look or the click handler.
 */
function CopyDetailButton({ text, ...props }: ButtonProps & { text: string }) {
  // The button claims no success, and the text stays there to be selected.
  const copy = () => navigator.clipboard.writeText(text).catch(() => {})
  return <Button {...props} variant="ghost" size="sm" className="vrd-copy-detail" onClick={copy} />
}
