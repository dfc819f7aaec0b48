import type { WindowReport } from '../wire/window-helper.ts'

declare function reportToShell(json: string): void

export function report(message: WindowReport): void {
  reportToShell(JSON.stringify(message))
}
