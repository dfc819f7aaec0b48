import { createHash } from 'node:crypto'

const domain = 'application.localhost'
const base32 = 'abcdefghijklmnopqrstuvwxyz234567'
const developmentKeyMark = [0, 0, 2]

/**
 * A page has three addresses: the application's (`scheme://host/…`), Chromium's (`isolated-app://…`), and the one
 * under which Chromium fetches it from the page server. Only the first leaves the shell.
 */
export class Addresses {
  readonly origin: string
  /** Holds the profile's secret, so only this Chromium can name it. */
  readonly serverHost: string
  readonly installUrl: string
  readonly socketOrigin: string
  private readonly applicationOrigin: string

  constructor({ scheme, host }: { scheme: string; host: string }, profileSecret: string) {
    this.applicationOrigin = `${scheme}://${host}`
    this.origin = `isolated-app://${bundleId(this.applicationOrigin)}`
    this.serverHost = `${profileSecret}.${domain}`
    this.installUrl = `http://${this.serverHost}`
    this.socketOrigin = `ws://${this.serverHost}:80`
  }

  /** Every local user can read a command line, so the rule doesn't spell the secret out. */
  resolverRule(port: number): string {
    return `MAP *.${domain} 127.0.0.1:${port}`
  }

  ofPath(path: string): string {
    return this.applicationOrigin + path
  }

  toChromium(url: string): string {
    if (!url.startsWith(`${this.applicationOrigin}/`)) throw new Error(`${url} isn't a page of the application`)
    return this.origin + url.slice(this.applicationOrigin.length)
  }

  /** Leaves a foreign address as it is. */
  fromChromium(url: string): string {
    return url.startsWith(`${this.origin}/`) ? this.ofPath(url.slice(this.origin.length)) : url
  }
}

function bundleId(name: string): string {
  const bytes = [...createHash('sha256').update(name).digest(), ...developmentKeyMark]
  const bits = bytes.map(byte => byte.toString(2).padStart(8, '0')).join('')
  return bits.replace(/.{5}/g, five => base32.charAt(Number.parseInt(five, 2)))
}
