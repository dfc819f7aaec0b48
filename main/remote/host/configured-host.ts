import { readFile, stat } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import * as v from 'valibot'
import { fetchWithoutRedirects } from '../../../lib/fetch-without-redirects.ts'
import { parseJson } from '../../../lib/pure/records.ts'
import { type HostDependencies, type HostTransport, MobileControlHost } from './mobile-control-host.ts'

const relayOrigin = 'http://127.0.0.1:8788'
const timeoutMs = 5000

const configuration = v.looseObject({
  relay_url: v.pipe(
    v.string(),
    v.check(url => URL.parse(url)?.href === `${relayOrigin}/`),
  ),
  workspace: v.pipe(v.string(), v.check(isAbsolute)),
  node_id: v.pipe(v.string(), v.nonEmpty()),
  host_token: v.pipe(v.string(), v.minLength(32)),
})

/** For trying a phone against a relay on this computer, without an account. */
export async function startConfiguredHost(
  path: string,
  dependencies: Pick<HostDependencies, 'sessionManager' | 'remoteWorkspace' | 'clock'>,
): Promise<MobileControlHost> {
  if ((await stat(path)).mode & 0o077) throw new Error('MOBILE_CONTROL_CONFIG_MUST_BE_PRIVATE')
  const scope = parseJson(await readFile(path, 'utf8'))
  if (!v.is(configuration, scope)) throw new Error('MOBILE_CONTROL_INVALID_CONFIG')
  return MobileControlHost.start({
    ...dependencies,
    scope,
    journalPath: join(dirname(path), 'vrd-journal.json'),
    transport: loopbackTransport(scope.host_token),
    isLive: () => true,
    commandsOnly: true,
  })
}

function loopbackTransport(hostToken: string): HostTransport {
  return async (path, body, instance) => {
    const response = await fetchWithoutRedirects(relayOrigin + path, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        Authorization: `Bearer ${hostToken}`,
        'X-VRD-Host-Instance': instance,
      },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(timeoutMs),
    })
    const text = await response.text()
    if (!response.ok) throw new Error(`MOBILE_RELAY_${response.status}`)
    return JSON.parse(text)
  }
}
