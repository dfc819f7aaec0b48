/*
 * Builds a relocatable LibreOffice folder and archives it. Unpacking comes first, then the
 * settings and links are repaired and the launcher is written; the archive must come last to
 * contain all of this.
 */
import { copyFile, cp } from 'node:fs/promises'
import { join } from 'node:path'
import { editFile, mendLinks, writeLauncher } from './relocation.ts'
import { upstreamVersion, type Workshop } from './workshop.ts'

const packages = ['writer', 'calc', 'impress'].map(name => `libreoffice-${name}-nogui`)

/**
 * `writeLauncher` has already exported the variable, so this plain assignment reaches `soffice`
 * too.
 */
const launcher = `LD_LIBRARY_PATH="$root/usr/lib/libreoffice/program:$LD_LIBRARY_PATH"
exec "$root/usr/lib/libreoffice/program/soffice" "$@"`

export async function packOffice(workshop: Workshop, result: string) {
  const root = join(workshop.folder, 'LibreOffice/root')
  const entry = join(workshop.folder, 'LibreOffice/program/soffice')
  const files = await workshop.unpackPackages(packages, root)
  await relocateSettings(root)
  await mendLinks(workshop, root)
  await writeLauncher(entry, launcher)
  const file = 'office.tar.gz'
  const installedBytes = await workshop.archive('LibreOffice', join(result, file), '-I', 'gzip -1')
  // The hash is that of the launcher script. If no common package is found, `String` gives
  // `undefined`, which has no underscore, and the version becomes `unknown`.
  return {
    file,
    ...(await workshop.measure(join(result, file))),
    installedBytes,
    executableSha256: (await workshop.measure(entry)).sha256,
    libreOfficeVersion: upstreamVersion(String(files.find(name => name.startsWith('libreoffice-common_')))),
  }
}

/** Debian's build looks for itself in `/usr` and for its settings in `/etc`. */
async function relocateSettings(root: string): Promise<void> {
  const home = join(root, 'usr/lib/libreoffice')
  await cp(join(home, 'share/.registry'), join(root, 'etc/libreoffice/registry'), { recursive: true })
  await copyFile(join(root, 'etc/libreoffice/sofficerc'), join(home, 'program/sofficerc'))
  // The escaped `$` leaves these variables in the file for LibreOffice to resolve when it starts.
  await editFile(join(home, 'program/fundamentalrc'), text =>
    text
      .replace('file:///usr/lib/libreoffice', () => `\${ORIGIN}/..`)
      .replaceAll('file:///etc/libreoffice/registry', () => `\${BRAND_BASE_DIR}/share/registry`),
  )
}
