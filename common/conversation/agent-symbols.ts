/*
 * Keeps the catalog of glyphs and their colour tones, picks a glyph for an agent and checks one
 * that was stored. A picked symbol takes its tone from the catalog, while a stored one may combine
 * any catalog id with any listed tone. The schema and the picker each spell out both version
 * values, so these must change together, or newly picked symbols would no longer parse.
 */
import * as v from 'valibot'
import { isKeyOf } from '../../lib/pure/records.ts'

export const agentSymbolTones = {
  gold: { label: '麦金', main: '#D9AE35', light: '#F4D974', dark: '#997118' },
  blue: { label: '湖蓝', main: '#589FE4', light: '#A4D0F9', dark: '#316BAC' },
  coral: { label: '珊瑚', main: '#DF747B', light: '#F5B1AE', dark: '#A44359' },
  violet: { label: '鸢紫', main: '#A88BCB', light: '#D5C0ED', dark: '#73538F' },
  amber: { label: '杏橙', main: '#DF9C4E', light: '#F4CE93', dark: '#A1672B' },
  teal: { label: '海青', main: '#48AA9E', light: '#94DAD0', dark: '#287A75' },
  rose: { label: '莓粉', main: '#CE82AD', light: '#ECC1DB', dark: '#934A76' },
  leaf: { label: '苔绿', main: '#8FAB58', light: '#CADC99', dark: '#5D7833' },
} as const
export type AgentSymbolTone = keyof typeof agentSymbolTones

/**
 * Removing or renaming an id makes stored symbols that use it unreadable. The order matters too,
 * because the random number is turned into an index into this list.
 */
export const agentSymbolCatalog = [
  { id: 'bloom', label: '花簇', tone: 'gold' },
  { id: 'globe', label: '经纬球', tone: 'blue' },
  { id: 'rosette', label: '花结', tone: 'coral' },
  { id: 'compass', label: '十字星', tone: 'violet' },
  { id: 'spark', label: '星芒', tone: 'amber' },
  { id: 'clover', label: '四叶', tone: 'blue' },
  { id: 'prism', label: '晶体', tone: 'violet' },
  { id: 'orbit', label: '轨道', tone: 'teal' },
  { id: 'pinwheel', label: '风车', tone: 'rose' },
  { id: 'fan', label: '折扇', tone: 'violet' },
  { id: 'ripple', label: '涟漪', tone: 'teal' },
  { id: 'pimbud', label: '叶芽', tone: 'leaf' },
  { id: 'cube', label: '方晶', tone: 'blue' },
  { id: 'knot', label: '环结', tone: 'coral' },
  { id: 'lattice', label: '菱格', tone: 'gold' },
  { id: 'helix', label: '双螺旋', tone: 'violet' },
  { id: 'mosaic', label: '拼片', tone: 'amber' },
  { id: 'corona', label: '日冕', tone: 'gold' },
  { id: 'comet', label: '流星', tone: 'blue' },
  { id: 'triad', label: '三生', tone: 'teal' },
] as const
export type AgentSymbolId = (typeof agentSymbolCatalog)[number]['id']

/**
 * The versions are literals: once they change, symbols stored with the earlier values parse as
 * undefined.
 */
const symbolSchema = v.object({
  schemaVersion: v.literal(1),
  catalogVersion: v.literal('0.1.0'),
  id: v.picklist(agentSymbolCatalog.map(({ id }) => id)),
  tone: v.custom<AgentSymbolTone>(tone => isKeyOf(agentSymbolTones, tone)),
})

/** The glyph by which the user tells a sub-agent from the others. It is stored, and the agent keeps it for good. */
export type AgentSymbol = v.InferOutput<typeof symbolSchema>

export function parseAgentSymbol(stored: unknown): AgentSymbol | undefined {
  const parsed = v.safeParse(symbolSchema, stored)
  return parsed.success ? parsed.output : undefined
}

/** A symbol repeats only when all are in use. `random` returns a number in [0, 1). */
export function pickAgentSymbol(inUse: Iterable<Pick<AgentSymbol, 'id'>>, random: () => number): AgentSymbol {
  // Only the id counts, so a glyph in use is taken whatever its tone, and duplicates do no harm.
  const usedIds = new Set(Array.from(inUse, ({ id }) => id))
  const free = agentSymbolCatalog.filter(({ id }) => !usedIds.has(id))
  const candidates = free.length > 0 ? free : agentSymbolCatalog
  // With all 20 free, 0.5 gives index 10, the ripple. A random number of 1 gives index 20, and
  // -0.01 gives -1; like NaN, they find no element and end in the error below.
  const picked = candidates[Math.floor(random() * candidates.length)]
  if (!picked) throw new Error('INVALID_SYMBOL_RANDOM')
  return { schemaVersion: 1, catalogVersion: '0.1.0', id: picked.id, tone: picked.tone }
}
