// Chromium reads only the last `--enable-features` or `--disable-features`, so each stands once.
const enabledFeatures = [
  'IsolatedWebApps',
  'IsolatedWebAppDevMode',
  'ControlledFrame',
  'DesktopPWAsAdditionalWindowingControls',
  'DesktopPWAsWindowControlsOverlayWithNoToggle',
]

/** Where guests find the sites that the application serves. The name alone would lead to `::1` first. */
export const siteDomain = 'site.localhost'

interface Launch {
  profileFolder: string
  /** Leads the application's host to the page server. */
  resolverRule: string
  sandbox: boolean
}

export function launchFlags({ profileFolder, resolverRule, sandbox }: Launch): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${profileFolder}`,
    `--host-resolver-rules=${resolverRule}, MAP *.${siteDomain} 127.0.0.1`,
    `--enable-features=${enabledFeatures.join(',')}`,
    // The spare process serves only ordinary tabs, of which there are none.
    '--disable-features=SpareRendererForSitePerProcess',
    // With little memory, Chromium would put a dialog into the process of the page that is frozen until it is answered.
    '--renderer-process-limit=1000',
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    // A hidden or covered window keeps its timers.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    // Web sites in guest pages would otherwise see `navigator.webdriver`.
    '--disable-blink-features=AutomationControlled',
    ...(sandbox ? [] : ['--no-sandbox']),
  ]
}
