import type { Bundle } from './bundle/verify-bundle.ts'
import type { CdpEndpoint } from './proxy/cdp-endpoint.ts'

export const serverName = 'vrd_browser'

export const playwrightBrowserTools: readonly string[] = [
  'browser_tabs',
  'browser_navigate',
  'browser_navigate_back',
  'browser_snapshot',
  'browser_click',
  'browser_hover',
  'browser_type',
  'browser_fill_form',
  'browser_press_key',
  'browser_select_option',
  'browser_drag',
  'browser_file_upload',
  'browser_handle_dialog',
  'browser_wait_for',
  'browser_take_screenshot',
]

/** The content of `mcp.json`. It has no `outputMaxSize`: with one the server deletes downloads that it has reported. */
export function serverConfig(endpoint: Pick<CdpEndpoint, 'cdpEndpoint' | 'cdpHeaders'>, outputDir: string): object {
  const { cdpEndpoint, cdpHeaders } = endpoint
  return {
    browser: { browserName: 'chromium', cdpEndpoint, cdpHeaders, cdpTimeout: 15_000 },
    webmcp: false,
    codegen: 'none',
    snapshot: { mode: 'none' },
    filePaths: 'absolute',
    outputDir,
    timeouts: { action: 15_000, navigation: 30_000 },
    allowUnrestrictedFileAccess: false,
  }
}

/** The override with which the runtime starts the server, and asks the desktop before each of its calls. */
export function runtimeConfigLine({ node, entry }: Bundle, configPath: string, workspace: string): string {
  const settings = {
    command: node,
    args: [entry, '--config', configPath],
    cwd: workspace,
    writable_folder: workspace,
    enabled: true,
    required: true,
    root_only: true,
    host_approval: true,
    startup_timeout_sec: 30,
    tool_timeout_sec: 60,
    enabled_tools: playwrightBrowserTools,
  }
  const fields = Object.entries(settings).map(([key, value]) => `${key}=${JSON.stringify(value)}`)
  return `mcp_servers.${serverName}={${fields.join(',')}}`
}
