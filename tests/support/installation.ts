import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { cp, mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Edition } from '../../common/build.ts'
import { applicationOptions } from '../../tools/launch/node-options.mjs'
import { eventually } from './eventually.ts'
import { processesNaming } from './machine/processes.ts'
import { startVirtualDesktop, type VirtualDesktop } from './machine/virtual-desktop.ts'
import { writeChromiumWithPort } from './window/driven-chromium.ts'

export interface InstallationOptions {
  edition?: Edition | 'qa'
  serviceOrigin?: string
  /** Runs the package that the test unpacks in the installation's folder, in place of the build. */
  packaged?: boolean
  /** In the installation's own folder unless given. */
  userData?: string
  /** Becomes Chromium's profile in that folder, which otherwise starts without one. */
  preparedProfile?: string
  /** A session bus, for a test that plays the desktop's tray or notifications. */
  bus?: boolean
  env?: NodeJS.ProcessEnv
}

export interface ApplicationProcess {
  child: ChildProcess
  /** The exit code, or the name of the signal that ended it. */
  exited: Promise<number | string>
}

const programs = { standard: 'out/main/main.js', enterprise: 'out/enterprise/main.js', qa: 'out/qa/main.js' }

/** The built application on a computer of its own: its own screen and its own data, which outlast its runs. */
export class Installation {
  /** All that its runs have printed. */
  output = ''
  readonly userData: string
  /** A package takes no orders about its data, and keeps it where the system says. */
  private readonly configFolder: string | undefined

  private constructor(
    readonly folder: string,
    readonly desktop: VirtualDesktop,
    readonly chromium: string,
    private readonly options: InstallationOptions,
  ) {
    this.configFolder = options.packaged ? join(folder, 'config') : undefined
    const usual = this.configFolder ? join(this.configFolder, 'Virelo Desktop') : join(folder, 'user-data')
    this.userData = options.userData ?? usual
  }

  static async create(options: InstallationOptions = {}): Promise<Installation> {
    const folder = await mkdtemp(join(tmpdir(), 'virelo-'))
    const [desktop, chromium] = await Promise.all([startVirtualDesktop(options), writeChromiumWithPort(folder)])
    const installation = new Installation(folder, desktop, chromium, options)
    if (options.preparedProfile) {
      await cp(options.preparedProfile, join(installation.userData, 'chromium'), { recursive: true })
    }
    return installation
  }

  launch(): ApplicationProcess {
    const { edition = 'standard', serviceOrigin, packaged, env } = this.options
    const program = packaged ? join(this.folder, 'virelo-desktop/virelo-desktop') : process.execPath
    const child = spawn(program, packaged ? [] : [...applicationOptions, programs[edition]], {
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        ...this.desktop.env,
        VRD_TEST_USER_DATA: this.userData,
        VRD_TEST_SERVICE_ORIGIN: serviceOrigin,
        VIRELO_CHROMIUM: this.chromium,
        ...(packaged && { XDG_CONFIG_HOME: this.configFolder }),
        ...env,
      },
    })
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', text => {
        this.output += text
      })
    }
    return { child, exited: once(child, 'exit').then(([code, signal]) => code ?? signal) }
  }

  /** As a crash would. Resolves once the application has started another. */
  async killChromium(): Promise<void> {
    const readPid = () => readFile(`${this.chromium}.pid`, 'utf8')
    const pid = await readPid()
    process.kill(Number(pid), 'SIGKILL')
    await eventually('another Chromium', async () => (await readPid()) !== pid)
  }

  /** Its main process, Chromium's processes and whatever those have started. */
  processes() {
    return processesNaming(this.configFolder ?? this.userData)
  }

  async remove(): Promise<void> {
    for (const running of await this.processes()) running.kill()
    await this.desktop.stop()
    await rm(this.folder, { recursive: true, force: true, maxRetries: 10 })
  }
}
