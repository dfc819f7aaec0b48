import { licenceOf } from '../licences.mjs'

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
  const { name, version, license, text } = licenceOf(folder)
  return `${name} ${version} (${license})\n\n${text}`.trim()
}
