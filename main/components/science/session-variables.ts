/*
 * Computes the environment of a session from its folders, without touching the disk. It points
 * Python, R, temporary files and certificate lookups at the deployment or the session's own
 * folders.
 */
import { posix, win32 } from 'node:path'

export interface SessionPlaces {
  platform: string
  version: string
  /** The deployment's `env` folder. */
  prefix: string
  temporary: string
  /** Holds the files that the interpreters run at their start. No sandboxed command can write there. */
  startup: string
}

export function sessionVariables(places: SessionPlaces, captured: Record<string, string>, ownPath = '') {
  const { platform, version, prefix, temporary, startup } = places
  const isWindows = platform === 'win32'
  // Chosen by the deployment's platform and not by the running system, so the result depends on
  // the arguments alone.
  const { join, delimiter } = isWindows ? win32 : posix
  // The empty name stands for the prefix itself.
  const programFolders = isWindows ? ['', 'Library/bin', 'Scripts', 'bin'] : ['bin']
  const authorities = join(prefix, isWindows ? 'Library/ssl/cacert.pem' : 'ssl/cacert.pem')
  const rLibrary = join(prefix, 'lib/R/library')
  // The captured variables come first, so the fixed ones below override them. `ownPath` counts
  // only if no `PATH` was captured, and an empty one is dropped, which avoids a trailing
  // delimiter.
  return {
    ...captured,
    PATH: [...programFolders.map(folder => join(prefix, folder)), captured.PATH ?? ownPath]
      .filter(Boolean)
      .join(delimiter),
    CONDA_PREFIX: prefix,
    PYTHONNOUSERSITE: '1',
    PYTHONPATH: join(startup, 'python'),
    MPLBACKEND: 'Agg',
    MPLCONFIGDIR: join(temporary, 'matplotlib'),
    XDG_CACHE_HOME: temporary,
    TMPDIR: temporary,
    TEMP: temporary,
    TMP: temporary,
    R_HOME: join(prefix, 'lib/R'),
    R_LIBS: rLibrary,
    R_LIBS_SITE: rLibrary,
    R_LIBS_USER: join(temporary, 'R-library'),
    R_ENVIRON_USER: join(startup, 'Renviron'),
    R_PROFILE_USER: join(startup, 'Rprofile'),
    VRD_SCIENCE_PREFIX: prefix,
    VRD_SCIENCE_VERSION: version,
    VRD_SCIENCE_FONTS: join(prefix, 'fonts'),
    SSL_CERT_FILE: authorities,
    REQUESTS_CA_BUNDLE: authorities,
    CURL_CA_BUNDLE: authorities,
  }
}
