import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fail } from '../run.mjs'
import { prepare } from '../setup/prepare.mjs'
import { packInstallation } from './archive.mjs'

const outFolder = 'out/packages'

export const presentVersion = JSON.parse(readFileSync('package.json', 'utf8')).version

/** Builds and packs this clone under that version, and returns the archive's path. A broken one fails at its start. */
export async function makePackage(version, { variant = {}, broken = false } = {}) {
  if (`${process.platform}-${process.arch}` !== 'linux-x64') fail('There is a package only for Linux on x64.')
  await prepare({ targets: ['renderer', 'runtime', 'automation', 'legal'] })
  // These need the packages that `prepare` installs.
  const { default: semver } = await import('semver')
  const { assembleProgram, breakStart, setVersion } = await import('./program.mjs')
  if (semver.valid(version) !== version) fail(`"${version}" is no version. Write it like 0.2.0 or 0.2.0-beta.1.`)

  mkdirSync(outFolder, { recursive: true })
  const work = mkdtempSync(join(outFolder, 'work-'))
  try {
    const program = join(work, 'program')
    await assembleProgram(program, variant)
    setVersion(program, version)
    if (broken) breakStart(program)
    return await packInstallation(program, version, outFolder)
  } finally {
    rmSync(work, { recursive: true })
  }
}
