/*
 * Draws an agent's symbol as a decorative SVG hidden from screen readers. The parsed identity
 * names a tone and a glyph. The tone's three colours become CSS custom properties on the `svg`,
 * and the shapes of the glyph paint with those, so one drawing serves every tone.
 */
import type { CSSProperties } from 'react'
import { agentSymbolTones, parseAgentSymbol } from '../../../common/conversation/index.ts'
import { agentSymbolGlyphs } from './glyphs.tsx'
import './agent-symbol-glyph.css'

/** Without a valid symbol it keeps the room, so that the rows of a list line up. */
export function AgentSymbolGlyph({ identity, size = 20 }: { identity: unknown; size?: number }) {
  const symbol = parseAgentSymbol(identity)
  if (!symbol) {
    const box = { width: size, height: size }
    return <span className="vrd-agent-symbol vrd-agent-symbol-placeholder" style={box} aria-hidden="true" />
  }
  // Reached only with a parsed symbol, whose tone and id are the keys of both tables.
  const { main, light, dark } = agentSymbolTones[symbol.tone]
  const Glyph = agentSymbolGlyphs[symbol.id]
  return (
    <svg
      className="vrd-agent-symbol"
      width={size}
      height={size}
      viewBox="0 0 32 32"
      fill="none"
      aria-hidden="true"
      focusable="false"
      data-symbol={symbol.id}
      data-tone={symbol.tone}
      style={{ '--as-main': main, '--as-light': light, '--as-dark': dark } as CSSProperties}
    >
      <Glyph />
    </svg>
  )
}
