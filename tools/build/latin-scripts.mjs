/** V8 keeps a script with a single Chinese character in it as two bytes for each of its characters. */
export const latinScripts = {
  name: 'latin-scripts',
  generateBundle(_, bundle) {
    for (const chunk of Object.values(bundle)) if (chunk.type === 'chunk') chunk.code = withEscapes(chunk.code)
  },
}

/**
 * An escaped character is taken together with its backslash, or the two would make another text. A raw template knows no
 * escapes, and stays as it is.
 */
export const withEscapes = script =>
  script.replace(/String\.raw`(?:[^`\\]|\\.)*`|\\?[^\0-\xff]|\\./gs, found =>
    isLatin(found) ? found : escapeOf(found.at(-1)),
  )

const isLatin = text => text.at(-1) <= '\xff'
const escapeOf = unit => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`
