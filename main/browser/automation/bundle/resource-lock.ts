interface LockedTarget {
  /** Paths in the bundle. */
  nodeExecutable: string
  browserExecutable: string
  /** Of the archives that the two programs were taken from. */
  nodeSha256: string
  browserSha256: string
}

/** The build downloads neither program: see `tools/build/browser-automation.mjs`. */
const withoutArchives = { nodeSha256: '0'.repeat(64), browserSha256: '0'.repeat(64) }
const linux = { nodeExecutable: 'node/bin/node', browserExecutable: 'browser/chrome', ...withoutArchives }

const targets: Record<string, LockedTarget> = {
  'linux-x64': linux,
  'linux-arm64': linux,
  'darwin-arm64': {
    nodeExecutable: 'node/bin/node',
    browserExecutable:
      'browser/chrome-mac-arm64/Google Chrome for Testing.app/Contents/MacOS/Google Chrome for Testing',
    ...withoutArchives,
  },
  'win32-x64': {
    nodeExecutable: 'node/node.exe',
    browserExecutable: 'browser/chrome-win64/chrome.exe',
    ...withoutArchives,
  },
}

/** The automation server that the proxy was tried with. Another version may send commands that the proxy refuses. */
export const playwrightResourceLock = {
  formatVersion: 1,
  mcp: '0.0.86',
  playwright: '1.66.0-alpha-2026-11-18',
  node: '>=20.19',
  chromium: '159.0.8154.6',
  chromiumRevision: '1255',
  shell: '1.0.0',
  entry: 'mcp/node_modules/@playwright/mcp/cli.js',
  targets,
} as const
