import type { Session } from '../../chromium/session.ts'

/**
 * Chromium clears of an origin only the cookies of its very host. Those that it shares with the other hosts of its site
 * are as often what keeps the user logged in.
 */
export async function forgetSharedCookies(session: Session, origin: string): Promise<void> {
  const { hostname } = new URL(origin)
  const { cookies } = await session.send('Network.getAllCookies')
  const shared = cookies.filter(({ domain }) => domain.startsWith('.') && `.${hostname}`.endsWith(domain))
  await Promise.all(
    shared.map(({ name, domain, path, partitionKey }) =>
      session.send('Network.deleteCookies', { name, domain, path, partitionKey }),
    ),
  )
}
