import { cpSync, existsSync, readdirSync, statSync } from 'node:fs'
import { join, sep } from 'node:path'

/** What can't go into a script, because it finds its binary by where it lies. */
export const nativePackages = [/^@photostructure\/sqlite$/, /^@lydell\/node-pty/, /^@img\/sharp-/]

const machine = `${process.platform}-${process.arch}`
const isMusl = process.platform === 'linux' && !process.report.getReport().header.glibcVersionRuntime

/** The desktop hashes every file at every start, so only what is loaded on this machine is taken. */
const wantedFiles = () => ({
  '@photostructure/sqlite': new RegExp(
    `^(dist/index\\.cjs|prebuilds/${machine}/[^/]*\\.${isMusl ? 'musl' : 'glibc'}\\.node)$`,
  ),
  'node-gyp-build': /^(index|node-gyp-build)\.js$/,
  '@lydell/node-pty': /^(?!windows|conpty|worker|shared).*\.js$/,
  [`@lydell/node-pty-${machine}`]: /(?<!\.md)$/,
  ...Object.fromEntries(installedSharpBinaries().map(name => [name, /(?<!\.md|\.h|^LICENSE)$/])),
})

const installedSharpBinaries = () =>
  readdirSync('node_modules/@img')
    .filter(name => name.startsWith('sharp-') && name.endsWith(process.arch))
    .filter(name => name.includes('musl') === isMusl)
    .map(name => `@img/${name}`)

/** Returns the folders of the packages that were copied. */
export function copyNativePackages(folder) {
  return Object.entries(wantedFiles()).map(([name, wanted]) => {
    const source = join('node_modules', name)
    if (!existsSync(source)) throw new Error(`The runtime needs the package ${name}. Try: npm ci`)
    for (const file of filesIn(source).filter(file => file === 'package.json' || wanted.test(file))) {
      cpSync(join(source, file), join(folder, source, file), { dereference: true })
    }
    return source
  })
}

function filesIn(folder) {
  return readdirSync(folder, { recursive: true })
    .filter(file => statSync(join(folder, file)).isFile())
    .map(file => file.replaceAll(sep, '/'))
}
