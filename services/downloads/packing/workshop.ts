import { execFile } from 'node:child_process'
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { mib } from '../../http/request.ts'

// The C library must be the machine's own. The rest is pulled in only for compiling or installing.
const unwanted =
  /^(libc6|libc-bin|dpkg|tar|.*-dev|(gcc|g\+\+|cpp|binutils)[^_]*|lib(a|t|l|ub)san\d*|(lib)?perl[^_]*|python3-(sympy|pythran)|unicode-data|fonts-urw-base35)_/

/** A folder in which Debian's packages are fetched and unpacked. It needs no root, and installs nothing. */
export class Workshop {
  constructor(
    readonly folder: string,
    private readonly signal: AbortSignal,
  ) {}

  async run(program: string, ...args: string[]): Promise<string> {
    const options = { cwd: this.folder, signal: this.signal, maxBuffer: 64 * mib }
    return (await promisify(execFile)(program, args, options)).stdout
  }

  /** Returns the path of the one package, without those that it needs. */
  async fetchPackage(name: string): Promise<string> {
    await this.updateLists()
    await this.apt('download', name)
    const file = (await readdir(this.folder)).find(file => file.startsWith(`${name}_`))
    return join(this.folder, String(file))
  }

  /** Unpacks these packages and all that they need. Returns the names of the packages' files. */
  async unpackPackages(names: string[], root: string): Promise<string[]> {
    await this.updateLists()
    await this.apt('install', '--download-only', '--no-install-recommends', '-y', ...names)
    const files = (await readdir(join(this.folder, 'debs'))).filter(
      name => name.endsWith('.deb') && !unwanted.test(name),
    )
    await mkdir(root, { recursive: true })
    await writeFile(join(this.folder, 'wanted'), files.map(file => `debs/${file}`).join('\0'))
    await this.run('xargs', '-0', '-a', 'wanted', '-P4', '-I{}', 'dpkg-deb', '-x', '{}', root)
    for (const name of ['man', 'locale', 'lintian', 'bug', 'icons']) {
      await rm(join(root, 'usr/share', name), { recursive: true, force: true })
    }
    // The licences stay.
    await this.run('find', join(root, 'usr/share/doc'), '!', '-type', 'd', '!', '-name', 'copyright', '-delete')
    return files
  }

  /** Describes a file as its download needs. */
  async measure(path: string): Promise<{ bytes: number; sha256: string }> {
    const [bytes, sum] = await Promise.all([this.run('stat', '-c', '%s', path), this.run('sha256sum', '-z', path)])
    return { bytes: Number(bytes), sha256: sum.slice(0, 64) }
  }

  /** Returns the space that the folder's files take when they are unpacked again. */
  async archive(name: string, path: string, ...options: string[]): Promise<number> {
    await this.run('tar', '-cf', path, ...options, '--hard-dereference', '--owner=0', '--group=0', name)
    return Number.parseInt(await this.run('du', '-s', '--bytes', '--count-links', name), 10)
  }

  private async updateLists(): Promise<void> {
    for (const name of ['debs/partial', 'lists/partial', 'cache'])
      await mkdir(join(this.folder, name), { recursive: true })
    // With an empty list of installed packages, apt fetches all that is needed, whatever this machine has.
    await writeFile(join(this.folder, 'status'), '')
    await this.apt('update')
  }

  private apt(...args: string[]): Promise<string> {
    const places = { 'State::status': 'status', 'State::lists': 'lists', Cache: 'cache', 'Cache::archives': 'debs' }
    const settings = Object.entries(places).flatMap(([key, name]) => ['-o', `Dir::${key}=${join(this.folder, name)}`])
    return this.run('apt-get', '-qq', ...settings, '-o', 'Debug::NoLocking=1', ...args)
  }
}

/** Such as `7.4.7` for `libreoffice-core_4%3a7.4.7-1+deb12u5_amd64.deb`. */
export function upstreamVersion(packageFile: string): string {
  return /_(?:\d+%3a)?(\d+(?:\.\d+)*)[^/]*$/.exec(packageFile)?.[1] ?? 'unknown'
}
