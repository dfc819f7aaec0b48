/*
 * Builds one folder, `env`, in which Python and R run from wherever it is unpacked, and archives
 * it uncompressed. Debian's install scripts don't run here, so the steps do by hand what is needed
 * of them: paths, certificates and bytecode. Their order matters: `relocatePython` makes absolute
 * links that `mendLinks` must then turn relative, and the last two steps run the packed Python
 * itself.
 */
import { mkdir, readdir, readFile, readlink, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { editFile, mendLinks, writeLauncher } from './relocation.ts'
import { upstreamVersion, type Workshop } from './workshop.ts'

const offered = [
  ...['numpy', 'scipy', 'pandas', 'matplotlib', 'biopython'].map(name => `python3-${name}`),
  ...['r-base-core', 'r-cran-ggplot2', 'r-cran-ragg', 'r-cran-systemfonts'],
]
/**
 * Packed too, but left out of the reported `packages`, which list just the offered ones.
 */
const supporting = ['libopenblas0-pthread', 'ca-certificates', 'fonts-noto-cjk']

/**
 * Picks the face by its family name. If none matches, `next` raises, the program fails and so does
 * the packing.
 */
const cutSimplifiedChinese = `import sys
from fontTools.ttLib import TTCollection
faces = TTCollection(sys.argv[1], lazy=True)
next(face for face in faces if face['name'].getDebugName(1) == 'Noto Sans CJK SC').save(sys.argv[2])`

export async function packScience(workshop: Workshop, result: string) {
  const env = join(workshop.folder, 'env')
  const root = join(env, 'root')
  const files = await workshop.unpackPackages([...offered, ...supporting], root)
  await relocateR(env, root)
  await relocatePython(workshop, env, root)
  await mendLinks(workshop, root)
  await gatherAuthorities(env, root)
  await cutOutFont(workshop, env, root)
  await compilePython(workshop, env, root)

  const file = 'science-base.tar'
  const unpackedBytes = await workshop.archive('env', join(result, file))
  const { bytes, sha256 } = await workshop.measure(join(result, file))
  const packages = offered.map(name => ({
    name,
    version: upstreamVersion(String(files.find(found => found.startsWith(`${name}_`)))),
  }))
  // A tar adds headers and padding, so it can exceed the files' own sizes; the larger figure is
  // reported.
  return { file, version: '1.0.0', bytes, sha256, installedBytes: Math.max(bytes, unpackedBytes), packages }
}

async function relocateR(env: string, root: string): Promise<void> {
  const home = join(root, 'usr/lib/R')
  const settings = await readFile(join(home, 'etc/Renviron.ucf'), 'utf8')
  // The site library's packages move into R's main library below, so the setting that names a
  // separate one goes.
  await writeFile(join(root, 'etc/R/Renviron'), settings.replace(/^R_LIBS_SITE=.*/m, ''))
  await writeFile(join(root, 'etc/R/Renviron.site'), '')
  await writeFile(join(root, 'etc/R/ldpaths'), 'export LD_LIBRARY_PATH="$R_HOME/lib:$LD_LIBRARY_PATH"\n')
  // In a replacement, `$$` stands for one `$`. Thus `R_SHARE_DIR=/usr/share/R/share` becomes
  // `R_SHARE_DIR="$R_HOME/../../share/R/share"`, which climbs from `usr/lib/R` to `usr`.
  await editFile(join(home, 'bin/R'), text =>
    text
      .replace(/^R_HOME_DIR=.*/m, 'R_HOME_DIR="$$R_HOME"')
      .replace(/^(R_\w+_DIR)=\/usr\/(.*)/gm, '$1="$$R_HOME/../../$2"'),
  )
  for (const name of await readdir(join(home, 'site-library'))) {
    await rename(join(home, 'site-library', name), join(home, 'library', name))
  }
  await mkdir(join(env, 'lib'))
  // Relative from the start, because this link lies outside `root`, where `mendLinks` doesn't
  // look.
  await symlink('../root/usr/lib/R', join(env, 'lib/R'))
  for (const name of ['R', 'Rscript']) {
    const body = `export R_HOME="$root/usr/lib/R"\nRHOME="$R_HOME" exec "$R_HOME/bin/${name}" "$@"`
    await writeLauncher(join(env, 'bin', name), body)
  }
}

async function relocatePython(workshop: Workshop, env: string, root: string): Promise<void> {
  const packages = join(root, 'usr/lib/python3/dist-packages')
  // `mendLinks` later reads these absolute targets as paths inside `root`. Left as they are, they
  // would lead to the machine's own files.
  await symlink('/usr/share/matplotlib/mpl-data', join(packages, 'matplotlib/mpl-data'))
  await symlink('/usr/share/zoneinfo', join(packages, 'pytz/zoneinfo'))
  // The quoted path becomes an expression: `'/etc/matplotlibrc'` turns into `sys.prefix +
  // '/../etc/matplotlibrc'`. The prefix is `root/usr`, so this leads to `root/etc/matplotlibrc`.
  const fixedPath = /['"](\/etc\/matplotlibrc|\/usr\/share\/zoneinfo[\w/.]*)['"]/g
  for (const name of ['matplotlib', 'pytz']) {
    await editFile(join(packages, name, '__init__.py'), text =>
      text.replace(fixedPath, "(__import__('sys').prefix + '/..$1')"),
    )
  }
  await workshop.run('find', join(root, 'etc'), '-name', 'sitecustomize.py', '-delete')
  for (const name of ['python', 'python3']) {
    await writeLauncher(
      join(env, 'bin', name),
      'PYTHONTZPATH="$root/usr/share/zoneinfo" exec "$root/usr/bin/python3" "$@"',
    )
  }
}

async function gatherAuthorities(env: string, root: string): Promise<void> {
  const folder = join(root, 'usr/share/ca-certificates/mozilla')
  const certificates = await Promise.all((await readdir(folder)).map(name => readFile(join(folder, name), 'utf8')))
  await mkdir(join(env, 'ssl'))
  // The line break keeps one certificate's end marker apart from the next one's start, even if a
  // file lacks a final newline.
  await writeFile(join(env, 'ssl/cacert.pem'), certificates.join('\n'))
}

/** Debian's file is a collection whose first face is Japanese, and Matplotlib reads only the first. */
async function cutOutFont(workshop: Workshop, env: string, root: string): Promise<void> {
  const collections = join(root, 'usr/share/fonts/opentype/noto')
  await mkdir(join(env, 'fonts'))
  const paths = [join(collections, 'NotoSansCJK-Regular.ttc'), join(env, 'fonts/NotoSansCJKsc-Regular.otf')]
  // `-B` stops this run from leaving bytecode behind; `compilePython` writes it afterwards.
  await workshop.run(join(env, 'bin/python'), '-B', '-c', cutSimplifiedChinese, ...paths)
  await rm(collections, { recursive: true })
}

/** Debian compiles while it installs. Commands can't write here, so without this every import would compile anew. */
async function compilePython(workshop: Workshop, env: string, root: string): Promise<void> {
  const packages = join(root, 'usr/lib/python3')
  // The link holds a bare name such as `python3.11`, which is also the library folder's name under
  // `usr/lib`.
  const standardLibrary = join(root, 'usr/lib', await readlink(join(root, 'usr/bin/python3')))
  await workshop.run('find', packages, '-type', 'd', '-name', 'tests', '-prune', '-exec', 'rm', '-r', '{}', '+')
  // With unchecked hashes, Python doesn't compare bytecode with its source, so new file times
  // after unpacking do no harm. An edit to a source after this step would go unnoticed.
  const options = ['-qq', '-f', '-j4', '--invalidation-mode', 'unchecked-hash']
  await workshop.run(join(env, 'bin/python'), '-m', 'compileall', ...options, packages, standardLibrary)
}
