import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { isBuiltin } from 'node:module'
import { dirname, join } from 'node:path'

const packageImport = /(?:\bfrom |^import |\bimport\()'((?:@[\w.-]+\/)?\w[\w.:-]*)[^']*'/gm

/** What a package needs only for parts of it that we don't bundle, such as its servers. */
const leftBehind = {
  '@playwright/mcp': /^playwright$/,
  molstar:
    /^(@types\/.*|argparse|compression|cors|express|h264-mp4-encoder|node-fetch|swagger-ui-dist|util\.promisify)$/,
}

const manifestOf = folder => JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))

export function licenceOf(folder) {
  const { name, version, license } = manifestOf(folder)
  const files = readdirSync(folder)
  // Packages of prebuilt libraries list the licences of their parts in the README.
  const file = files.find(file => /^licen[cs]e/i.test(file)) ?? files.find(file => /^readme/i.test(file))
  return { name, version, license, text: file ? readFileSync(join(folder, file), 'utf8').trim() : '' }
}

/** Lists the packages that the code in these folders imports, those that ship as programs, and what they bring along. */
export function writeComponentNotices(path, sourceFolders, programs) {
  const folders = new Set(
    [...sourceFolders.flatMap(importedPackages), ...programs].flatMap(name => findPackage(name, '.')),
  )
  for (const folder of folders) {
    const { name: owner, dependencies, optionalDependencies } = manifestOf(folder)
    const names = Object.keys({ ...dependencies, ...optionalDependencies }).filter(
      name => !leftBehind[owner]?.test(name),
    )
    for (const found of names.flatMap(name => findPackage(name, folder))) folders.add(found)
  }
  const notices = new Map([...folders].map(licenceOf).map(licence => [licence.name, noticeOf(licence)]))
  const sorted = [...notices.values()].sort((a, b) => a.id.localeCompare(b.id, 'en'))
  writeFileSync(path, `${JSON.stringify(sorted, null, 2)}\n`)
}

function noticeOf({ name, version, license, text }) {
  if (!license || !text) throw new Error(`The package ${name} doesn't say under which licence it may be shipped`)
  return { id: name.toLowerCase(), title: `${name} · ${license}`, text: `${name} ${version}\n\n${text}` }
}

function importedPackages(folder) {
  return readdirSync(folder, { recursive: true })
    .filter(file => /(?<!\.test|\.fixture)\.tsx?$/.test(file))
    .map(file => readFileSync(join(folder, file), 'utf8').replace(/^import type [^']*'[^']*'/gm, ''))
    .flatMap(source => [...source.matchAll(packageImport)].map(match => match[1]))
    .filter(name => !isBuiltin(name))
}

/** Looks as Node does. The optional packages of other systems aren't there, and don't ship. */
function findPackage(name, from) {
  const folder = join(from, 'node_modules', name)
  if (existsSync(folder)) return [folder]
  return from === '.' ? [] : findPackage(name, dirname(from))
}
