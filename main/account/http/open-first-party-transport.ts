import type { FirstPartyTransport, FirstPartyTransportDependencies } from './first-party-transport.ts'

/** Only Windows needs it, and only over TLS. Elsewhere its HTTP library isn't loaded, which keeps the start short. */
export async function openFirstPartyTransport(
  platform: string,
  origin: string,
  dependencies: FirstPartyTransportDependencies,
): Promise<FirstPartyTransport | undefined> {
  if (platform !== 'win32' || !origin.startsWith('https://')) return undefined
  const { FirstPartyTransport } = await import('./first-party-transport.ts')
  return new FirstPartyTransport(origin, dependencies)
}
