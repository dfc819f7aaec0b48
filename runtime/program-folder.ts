import { join } from 'node:path'

/** Where the running program lies. Its scripts are in `lib`, one level down. */
export const programFolder = join(import.meta.dirname, '..')
export const codeHostProgram = join(programFolder, 'bin', 'virelo-code-host')
export const searchProgramFolder = join(programFolder, 'divur-path')
