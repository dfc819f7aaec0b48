import type { ShellOptions } from '../interface/shell.ts'

const ownFeatures = ['controlled-frame', 'cross-origin-isolated', 'window-management', 'sync-xhr']
// A guest page can ask only for what the window may hand on to every origin.
const guestFeatures = ['geolocation', 'camera', 'microphone', 'clipboard-read', 'clipboard-write', 'fullscreen']

/** Granted to the application's origin at every start. `window-management` takes the browser's frame away. */
export const grantedPermissions = ['window-management', 'notifications', 'clipboard-read', 'clipboard-write']

/**
 * Describes the application to Chromium as an isolated web app. Chromium reads the permissions anew at every start, and
 * name, icon and colours only when the profile is new.
 */
export function manifest({ name, backgroundColor }: ShellOptions, icon: { src: string; type: string }): object {
  return {
    name,
    version: '1.0.0',
    id: '/',
    start_url: '/',
    scope: '/',
    display: 'standalone',
    display_override: ['unframed', 'window-controls-overlay'],
    theme_color: backgroundColor,
    background_color: backgroundColor,
    isolated_storage: true,
    icons: [{ ...icon, sizes: 'any' }],
    permissions_policy: Object.fromEntries([
      ...ownFeatures.map(feature => [feature, ['self']]),
      ...guestFeatures.map(feature => [feature, ['*']]),
    ]),
  }
}
