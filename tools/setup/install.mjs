// Runs before any package is there, so it uses only what Node brings.

import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fail, run } from '../run.mjs'
import { unlessDone } from './stamp.mjs'

const onPath = (...names) =>
  names.some(name => (process.env.PATH ?? '').split(delimiter).some(folder => existsSync(join(folder, name))))

const hasFont = pattern => onPath('fc-list') && run('sh', ['-c', `fc-list ${pattern} | grep -q .`], { stdio: 'ignore' })

/** Without user namespaces, an ordinary user's Chromium starts only with a helper that Debian packs separately. */
const needsSandboxHelper = () =>
  process.getuid() !== 0 &&
  !process.env.VIRELO_CHROMIUM &&
  existsSync('/usr/lib/chromium/chromium') &&
  !existsSync('/usr/lib/chromium/chrome-sandbox') &&
  !run('unshare', ['--user', 'true'], { stdio: 'ignore' })

/** Debian packs it separately too. Only the tests use it, whose headless pages then cost half as much. */
const hasHeadlessShell = () =>
  !existsSync('/usr/lib/chromium/chromium') || existsSync('/usr/lib/chromium/chromium-headless-shell')

/** Debian's packages, each with the sign that it, or something as good, is there. */
const linuxPackages = {
  chromium: () => process.env.VIRELO_CHROMIUM || onPath('chromium', 'chromium-browser', 'google-chrome'),
  'fonts-noto-cjk': () => hasFont(':lang=zh-cn'),
  'fonts-noto-color-emoji': () => hasFont(':charset=1f9ea'),
  bubblewrap: () => onPath('bwrap'),
}

const sampleFolder = '/usr/share/doc/python-biopython-doc'

const virtualDesktopPackages = {
  xvfb: () => onPath('Xvfb'),
  openbox: () => onPath('openbox'),
  dbus: () => onPath('dbus-daemon'),
  xdotool: () => onPath('xdotool'),
  python3: () => onPath('python3'),
  imagemagick: () => onPath('import'),
  'python-biopython-doc': () => existsSync(join(sampleFolder, 'Tests')),
}

export async function installWhatIsMissing({ virtualDesktop = false } = {}) {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19))
    fail(`Node.js ${process.versions.node} is too old: install 20.19 or newer.`)
  await unlessDone('node_modules/.installed', ['package-lock.json'], () => {
    if (!run('npm', ['ci', '--loglevel=error'])) fail('The packages could not be installed. Try: npm ci')
  })
  if (process.platform === 'linux') {
    installSystemPackages({ ...linuxPackages, ...(virtualDesktop && virtualDesktopPackages) })
    // Only now is it known whose Chromium this is.
    installSystemPackages({
      'chromium-sandbox': () => !needsSandboxHelper(),
      ...(virtualDesktop && { 'chromium-headless-shell': hasHeadlessShell }),
    })
  }
}

function installSystemPackages(packages) {
  const missing = Object.keys(packages).filter(name => !packages[name]())
  if (missing.length === 0) return
  const install = `apt-get install -y --no-install-recommends ${missing.join(' ')}`
  // Slim images drop all documentation, and the journeys' sample files count as that.
  const keepSamples = `-o 'Dpkg::Options::=--path-include=${sampleFolder}/*'`
  const script = `apt-get update -qq && DEBIAN_FRONTEND=noninteractive ${install} -qq ${keepSamples}`
  const [program, ...args] = [...(process.getuid() === 0 ? [] : ['sudo', '-n']), 'sh', '-c', script]
  if (!onPath('apt-get') || !run(program, args)) fail(`Missing: ${missing.join(', ')}. On Debian: sudo ${install}`)
}
