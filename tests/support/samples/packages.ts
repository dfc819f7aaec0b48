import { join } from 'node:path'
import { poll } from '../../../lib/waiting/poll.ts'
import { packInstallation, unpackInstallation } from '../../../tools/package/archive.mjs'
import { assembleProgram, breakStart, setVersion } from '../../../tools/package/program.mjs'
import type { Installation } from '../installation.ts'

/** Real packages of this clone, built for one test's services. They go with the folder that they are given. */
export class Packages {
  private constructor(
    private readonly folder: string,
    private readonly program: string,
  ) {}

  static async build({ folder }: { folder: string }, origin: string): Promise<Packages> {
    const program = join(folder, 'program')
    await assembleProgram(program, { serviceEnvironment: { environment: 'develop', origin } })
    return new Packages(folder, program)
  }

  /** Returns the archive's path. */
  pack(version: string): Promise<string> {
    setVersion(this.program, version)
    return packInstallation(this.program, version, join(this.folder, 'archives'))
  }

  /** Whatever is packed from now on fails at its start. */
  breakStart(): void {
    breakStart(this.program)
  }

  /** Returns the folder that an update replaces. */
  install(archive: string, folder = this.folder): Promise<string> {
    return unpackInstallation(archive, folder)
  }
}

/** Also ends the versions that a helper has started, which are no children of the test. */
export async function endApplication(installation: Installation): Promise<void> {
  async function hasEnded() {
    const processes = await installation.processes()
    for (const running of processes.filter(({ command }) => command.includes('/out/main/main.js')))
      running.kill('SIGTERM')
    return processes.length === 0
  }
  if (!(await poll(hasEnded, { everyMs: 500, limitMs: 40_000 }))) throw new Error('The application does not end')
}
