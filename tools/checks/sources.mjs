import { readdirSync } from 'node:fs'
import { parseSync, Visitor } from 'oxc-parser'

const notOurSource = ['node_modules', 'out', 'resources']

/** The code files in the folders of the repository, as paths from its root. */
export function listSources() {
  return readdirSync('.', { withFileTypes: true })
    .filter(entry => entry.isDirectory() && !entry.name.startsWith('.') && !notOurSource.includes(entry.name))
    .flatMap(({ name }) => readdirSync(name, { recursive: true }).map(path => `${name}/${path.replaceAll('\\', '/')}`))
    .filter(path => /\.(tsx?|m?js)$/.test(path))
}

/** What a file imports in any form, as it is written there. */
export function findImports(file, text) {
  const found = []
  const add = ({ source }) => {
    // Of a template, the text before its first gap says where it leads.
    const written = source?.quasis?.[0].value.cooked ?? source?.value
    if (typeof written === 'string') found.push(written)
  }
  new Visitor({
    ImportDeclaration: add,
    ImportExpression: add,
    TSImportType: add,
    ExportNamedDeclaration: add,
    ExportAllDeclaration: add,
  }).visit(parseSync(file, text).program)
  return found
}
