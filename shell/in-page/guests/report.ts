import type { GuestReport } from '../../wire/guest-helper.ts'

declare function reportToShell(json: string): void

export function report(message: GuestReport): void {
  reportToShell(JSON.stringify(message))
}
