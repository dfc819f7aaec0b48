import { withCodeMasked } from './code-masking.ts'
import { insertSentenceBreaks, normalizeMarkdownLayout } from './layout.ts'
import { protectMarkdownLinks } from './link-protection.ts'
import { convertCiteMarkers, convertDigitMarkers } from './markers.ts'
import { replacePictographs } from './pictographs.ts'
import { protectSoundMarkup } from './sound-markup.ts'

/** Turns Markdown as a model writes it into Markdown that draws well. */
export function prepareAgentMarkdown(text: string | undefined, { streaming = false } = {}): string {
  if (!text) return ''
  const visible = stripControlMarkers(text)
  const closed = streaming ? closeStreamingMarkup(visible) : visible
  const laidOut = withCodeMasked(closed, prose => protectMarkdownLinks(prose, mendLayout))
  return convertDigitMarkers(replacePictographs(convertCiteMarkers(laidOut)))
}

function mendLayout(text: string): string {
  return protectSoundMarkup(text, rest => insertSentenceBreaks(normalizeMarkdownLayout(rest)))
}

function stripControlMarkers(text: string): string {
  if (!text.includes('<<<VIR_')) return text
  return withCodeMasked(text, prose => prose.replace(/^[ \t]*<<<VIR_[A-Z_]+>>>[ \t]*$|<<<VIR_[A-Z_]+>>>/gm, ''))
}

/** Closes the code or formula that is being written, so that it looks like one from its first character on. */
function closeStreamingMarkup(text: string): string {
  const isOpen = (within: string, mark: string) => within.split(mark).length % 2 === 0
  let closed = text
  if (isOpen(text, '```')) closed += text.endsWith('\n') ? '```' : '\n```'
  if (isOpen(text.replaceAll('```', ''), '`')) closed += '`'
  if (isOpen(text, '$$')) closed += '\n$$'
  return closed
}
