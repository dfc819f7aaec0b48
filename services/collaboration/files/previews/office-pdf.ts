import { execFile } from 'node:child_process'
import { constants } from 'node:fs'
import { copyFile, mkdtemp, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { minuteMs } from '../../../store/durations.ts'
import { findOnPath } from './find-on-path.ts'

export interface OfficeProgram {
  soffice: string
  bwrap: string
}

const systemFolders = ['/usr', '/etc', '/bin', '/lib', '/lib64', '/var/cache/fontconfig']

/** Nothing without the sandbox: a document can make the converter fetch addresses and read files. */
export function findOfficeProgram(): OfficeProgram | undefined {
  const soffice = findOnPath('soffice')
  const bwrap = findOnPath('bwrap')
  return soffice && bwrap ? { soffice, bwrap } : undefined
}

/** @param extension With its dot; the converter chooses its filter by it. */
export async function convertToPdf({ soffice, bwrap }: OfficeProgram, file: string, extension: string) {
  // Among the temporary files, any sandboxed program of this user could put a link in the copy's place.
  const folder = await mkdtemp(`${file}-preview-`)
  try {
    await copyFile(file, join(folder, `document${extension}`))
    const conversion = ['-env:UserInstallation=file:///tmp/profile', '--headless', '--convert-to', 'pdf']
    const args = [...confinement(soffice, folder), '--', soffice, ...conversion, `document${extension}`]
    const env = { PATH: '/usr/bin:/bin', HOME: '/tmp', LANG: 'C.UTF-8' }
    await promisify(execFile)(bwrap, args, { env, timeout: minuteMs, killSignal: 'SIGKILL' })
    // The converter reports success for a damaged document too, and writes nothing. A link would lead out of the sandbox.
    return await readFile(join(folder, 'document.pdf'), { flag: constants.O_RDONLY | constants.O_NOFOLLOW })
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

function confinement(soffice: string, folder: string): string[] {
  const installation = dirname(dirname(soffice))
  return [
    ...['--unshare-all', '--die-with-parent', '--new-session', '--cap-drop', 'ALL'],
    ...['--dev', '/dev', '--proc', '/proc', '--tmpfs', '/tmp'],
    ...[...systemFolders, installation].flatMap(path => ['--ro-bind-try', path, path]),
    ...['--bind', folder, '/tmp/work', '--chdir', '/tmp/work'],
  ]
}
