import { delimiter } from 'node:path'
import type { Environment } from '../config/config.ts'
import { searchProgramFolder } from '../program-folder.ts'

const defaults = {
  // The desktop passes on no locale, and without one R and the shell's tools mangle Chinese text.
  LANG: process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8',
  // Nobody is there to page, and progress must show while it is made.
  PAGER: 'cat',
  GIT_PAGER: 'cat',
  PYTHONUNBUFFERED: '1',
}

const systemPath = '/usr/local/bin:/usr/bin:/bin'

/** The science environment's programs keep their place at the front. */
export function commandEnvironment(environment: Environment): Environment {
  return { ...defaults, ...environment, PATH: [environment.PATH || systemPath, searchProgramFolder].join(delimiter) }
}
