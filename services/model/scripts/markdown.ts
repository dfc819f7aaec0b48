/** A name from the user's files, made safe to stand in running Markdown or in a table. */
export function plain(text: string): string {
  return text.replaceAll(/[\\`*_[\]<>|$]/g, '\\$&').replaceAll(/\s+/g, ' ')
}

export function markdownTable(heads: string[], rows: string[][]): string {
  const line = (cells: string[]) => `| ${cells.join(' | ')} |`
  const alignments = heads.map((_, index) => (index === 0 ? '---' : '---:'))
  return [heads, alignments, ...rows].map(line).join('\n')
}
