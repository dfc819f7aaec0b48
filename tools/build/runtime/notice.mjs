import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const introduction = `Virelo Runtime

The runtime is part of Virelo Desktop and is licensed under the Apache License, Version 2.0.
It contains the following works of others, unchanged, each under its own licence.`

/** The package that a file belongs to, or nothing for a file of our own. */
export function packageFolderOf(file) {
  return file.replaceAll('\\', '/').match(/^(?!\0).*node_modules\/(@[^/]+\/)?[^/]+/)?.[0]
}

export function noticeFor(packageFolders) {
  const sections = new Set(packageFolders.map(sectionOf))
  return `${[introduction, ...[...sections].sort()].join(`\n\n${'-'.repeat(78)}\n\n`)}\n`
}

function sectionOf(folder) {
  const { name, version, license } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  const files = readdirSync(folder)
  // Packages of prebuilt libraries list the licences of their parts in the README.
  const file = files.find(file => /^licen[cs]e/i.test(file)) ?? files.find(file => /^readme/i.test(file))
  return `${name} ${version} (${license})\n\n${file ? readFileSync(join(folder, file), 'utf8').trim() : ''}`.trim()
}
