import { parseAst } from 'vite'

/** V8 keeps a script with a single Chinese character in it as two bytes for each of its characters. */
export const latinScripts = {
  name: 'latin-scripts',
  generateBundle(_, bundle) {
    for (const chunk of Object.values(bundle)) if (chunk.type === 'chunk') chunk.code = withEscapes(chunk.code)
  },
}

/** An escaped character is taken together with its backslash, or the two would make another text. */
export function withEscapes(script) {
  if (!/[^\0-\xff]/.test(script)) return script
  // A tag may read its template raw, where an escape is as good as its letters.
  const tagged = taggedTemplates(parseAst(script))
  return script.replace(/\\?[^\0-\xff]|\\./gs, (found, at) => {
    const isKept = found.at(-1) <= '\xff' || tagged.some(({ start, end }) => start <= at && at < end)
    return isKept ? found : `\\u${found.at(-1).charCodeAt(0).toString(16).padStart(4, '0')}`
  })
}

function taggedTemplates(node) {
  if (typeof node !== 'object' || node === null) return []
  if (node.type === 'TaggedTemplateExpression') return [node]
  return Object.values(node).flatMap(taggedTemplates)
}
