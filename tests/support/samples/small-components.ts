import { randomBytes } from 'node:crypto'
import { mkdtemp, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { Trust } from '../../../main/components/target.ts'
import type { Packed } from '../../../services/downloads/shelf.ts'
import { readTrustedKeys } from '../../../tools/signing-key.mjs'
import type { TestServices } from '../services.ts'
import { makePdf } from './make-pdf.ts'
import { makeTar, type TarEntry } from './tar.ts'

// Shell scripts in the place of Python, R and LibreOffice. The services sign and serve them like the real ones.

export function trustIn({ origin }: { origin: string }): Trust {
  return { platform: 'linux', arch: 'x64', keys: readTrustedKeys(), downloadHost: origin }
}

async function store(services: TestServices, file: string, bytes: Buffer) {
  // A new folder for each call lets a test publish the same file name twice without overwriting
  // the earlier package.
  const folder = await mkdtemp(join(services.dataFolder, 'component-'))
  await writeFile(join(folder, file), bytes)
  return { folder, file, bytes: bytes.length, sha256: sha256Hex(bytes) }
}

type Changes<Name extends 'science' | 'office'> = Partial<Packed<Name>> & { more?: TarEntry[]; script?: string }

/** @param changes `script` is what both interpreters do. */
export async function publishScience(
  services: TestServices,
  { more = [], script = '', ...facts }: Changes<'science'> = {},
) {
  // `makeTar` gives entries mode 0755 by default, which lets these scripts be executed.
  const interpreters = ['python', 'Rscript'].map(name => ({ name: `env/bin/${name}`, text: `#!/bin/sh\n${script}\n` }))
  const archive = await makeTar([...interpreters, { name: 'env/data', text: randomBytes(100_000) }, ...more])
  const packages = [{ name: 'sh', version: '1' }]
  const stored = await store(services, 'science-base.tar', archive)
  // `facts` comes last, so a test can publish a record that contradicts its file, such as another
  // `sha256`.
  const packed = { ...stored, version: '1.0.0', installedBytes: archive.length, packages, ...facts }
  services.office.shelf.put('science', packed)
  return packed
}

/** A document that says "damaged" gives no PDF, and one that says "endless" never ends. */
const converter = `case "$1" in --version) echo "LibreOffice 7.4.7"; exit;; esac
for document; do :; done
grep -q damaged "$document" && exit
grep -q endless "$document" && sh -c 'sleep 1000; :' "$document"
cp "\${0%/*}/page.pdf" "\${document%/*}/document.pdf"`

/**
 * The default script copies `page.pdf` from its own folder to `document.pdf` beside the document,
 * its last argument. The two archive entries must therefore stay next to each other.
 */
export async function publishOffice(
  services: TestServices,
  { more = [], script = converter, ...facts }: Changes<'office'> = {},
) {
  const program = `#!/bin/sh\n${script}\n`
  const archive = await makeTar([
    { name: 'LibreOffice/program/soffice', text: program },
    { name: 'LibreOffice/program/page.pdf', text: makePdf(['转换后的文档']) },
    ...more,
  ])
  const stored = await store(services, 'office.tar.gz', gzipSync(archive))
  // The hash is of the script's text, the same string that goes into the archive, so a changed
  // `script` keeps a fitting hash. The version repeats what the default script prints for
  // `--version`.
  const described = { installedBytes: 100_000, executableSha256: sha256Hex(program), libreOfficeVersion: '7.4.7' }
  const packed = { ...stored, ...described, ...facts }
  services.office.shelf.put('office', packed)
  return packed
}

export async function publishBlender(services: TestServices) {
  // Random bytes, not an unpackable package: size and hash are right, the content is not.
  const packed = { ...(await store(services, 'blender.deb', randomBytes(50_000))), version: '3.4.1' }
  services.office.shelf.put('blender', packed)
  return packed
}
