/*
 * Draws an agent's Markdown with its own rendering of text, links, images and code. The raw text
 * goes through a preparation that lives as long as the component, then has its citation uses
 * numbered if citations are on, and ends in the shared Markdown component. The file opener and the
 * citation scope travel by context, so nested parts reach them without props.
 */
import { useId, useMemo, useState } from 'react'
import {
  type Drawing,
  FileLinkContext,
  Markdown,
  MessageLink,
  type OpenFile,
  type OpenWebLink,
} from '../../ui/index.ts'
import { CitationList } from './citations/citation-list.tsx'
import { CitationScope, numberCitationUses } from './citations/citation-mark.tsx'
import { type Citation, usedCitationIds } from './citations/citation-records.ts'
import { citationsEnabled } from './citations/citations-enabled.ts'
import { CodeBlock } from './code-block.tsx'
import { badgeCircledDigits } from './markdown-icons.tsx'
import { drawMarkedText } from './marked-text.tsx'
import { StreamedPreparation } from './prepare/streamed-preparation.ts'
import './agent-markdown.css'

interface AgentMarkdownProps {
  text: string
  /** The text is still growing. */
  streaming?: boolean
  citations?: readonly Citation[]
  onCitationClick?: (citation: Citation) => void
  onFile?: OpenFile
  onWebLink?: OpenWebLink
}

/**
 * Made once outside the component, so it stays the same object across renders. What differs
 * between texts can't be put here.
 */
const agentDrawing: Partial<Drawing> = {
  text: drawMarkedText,
  // No picture is loaded: the address is dropped and the description drawn as text.
  image: (_src, description) => drawMarkedText(description),
  link: (href, children) => (
    <MessageLink href={href} allowsPages>
      {children}
    </MessageLink>
  ),
  inlineCode: text => <code className="chat-md-inline-code">{badgeCircledDigits(text)}</code>,
  codeBlock: code => <CodeBlock {...code} />,
}

export function AgentMarkdown(props: AgentMarkdownProps) {
  const { text, streaming = false, onCitationClick, onFile, onWebLink } = props
  // Undefined here leaves the scope undefined too, which turns off the numbering, the marks and
  // the source list together.
  const citations = citationsEnabled() ? props.citations : undefined
  // React's ids may hold characters such as colons, which are removed to keep the anchors plain.
  const scopeId = `chat-citation-${useId().replace(/[^\w-]/g, '')}`
  // A new object on each render would count as a changed context value and redraw the marks that
  // read it.
  const scope = useMemo(() => citations && { citations, scopeId }, [citations, scopeId])
  const [preparation] = useState(() => new StreamedPreparation())
  const prepared = useMemo(() => preparation.update(text, streaming), [preparation, text, streaming])

  // The source list waits until the text has stopped growing. Its ids are taken from the raw text,
  // not from the numbered one, where a repeated use reads like `3-2`.
  return (
    <FileLinkContext value={onFile}>
      <CitationScope value={scope}>
        <Markdown
          className="chat-md-body"
          text={scope ? numberCitationUses(prepared) : prepared}
          growing={streaming}
          formulas
          drawing={agentDrawing}
          onWebLink={onWebLink}
        >
          {scope && !streaming && (
            <CitationList
              {...scope}
              usedIds={usedCitationIds(text, scope.citations)}
              onCitationClick={onCitationClick}
            />
          )}
        </Markdown>
      </CitationScope>
    </FileLinkContext>
  )
}
