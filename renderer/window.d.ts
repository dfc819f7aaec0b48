/*
 * Types the `desktop` bridge that renderer code reads from `window`.
 */
import type { DesktopApi } from '../common/bridge/index.ts'

declare global {
  interface Window {
    readonly desktop: DesktopApi
  }
}
