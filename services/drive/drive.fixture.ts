/*
 * Sets up what a drive test needs: running services, two accounts and plain HTTP requests to store
 * URLs. aDrive starts the services, wraps their trial account as the owner and a newly added one
 * as the colleague. A user's call, outcome and names go through the HTTP routes, while addFolder
 * and addFile act on the drive's own objects and return the new id.
 */
import { createHash, randomUUID } from 'node:crypto'
import { request } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { startServices, type TestAccount, type TestServices } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'

/**
 * Base64 and not hex, since that is the form a Content-MD5 header carries.
 */
export const md5 = (bytes: string | Uint8Array) => createHash('md5').update(bytes).digest('base64')

export function aFile(name: string, bytes: string | Uint8Array, parent_id: string | null = null) {
  // The size counts bytes, not characters: '云' has length 1 but gives 3. Two calls are two
  // operations, so reuse the returned object to repeat one.
  return { operation_id: randomUUID(), parent_id, name, size_bytes: Buffer.from(bytes).length, content_md5: md5(bytes) }
}

/** An account that talks to the drive's routes, as in `call('GET /nodes')`. */
export function aUser(services: TestServices, account: TestAccount = services.addAccount()) {
  const token = services.tokenFor(account)
  // Only the first space is replaced: 'GET /nodes' becomes 'GET /api/v1/drive/nodes'.
  const send = (address: string, body?: unknown, headers?: Record<string, string>) =>
    services.request(address.replace(' ', ' /api/v1/drive'), { token, body, headers })
  const call = async (...sent: Parameters<typeof send>) => (await answerOf(send(...sent))).body
  const { folders, uploads } = services.office.drive
  return {
    id: account.id,
    call,
    outcome: (...sent: Parameters<typeof send>) => outcomeOf(send(...sent)),
    // Reads a single page, so without a limit in the query it gives at most 50 names.
    names: async (query = ''): Promise<string[]> =>
      (await call(`GET /nodes?${query}`)).items.map(({ name }: { name: string }) => name),
    addFolder: (name: string, parentId?: string) => folders.create(account.id, { name, parentId }).id,
    // The name doubles as the content: 'a.txt' is a file of 5 bytes.
    addFile: (name: string, parentId?: string) =>
      uploads.saveFile(account.id, { name, parentId, bytes: Buffer.from(name) }).id,
  }
}

export async function aDrive() {
  const services = await startServices()
  const owner = aUser(services, services.trial)
  const colleague = aUser(services)
  const grant = (nodeId: string, permission: 'read' | 'write' | 'manage' | null) =>
    services.office.drive.grants.change(owner.id, nodeId, { userId: colleague.id, permission })
  const get = (url: string) => askStore(services, 'GET', url)
  // Pass a digest of other bytes to send a header that doesn't match the body.
  const put = async (url: string, bytes: string | Uint8Array, digest = md5(bytes)) => {
    const headers = { 'content-md5': digest, 'content-type': 'application/octet-stream' }
    return (await askStore(services, 'PUT', url, headers, bytes)).status
  }
  return { services, owner, colleague, grant, get, put }
}

function askStore(services: TestServices, method: string, url: string, headers = {}, body?: string | Uint8Array) {
  // The connection goes to the test services, but the Host header keeps the host that the URL
  // names.
  const { host, pathname, search } = new URL(url)
  return new Promise<{ status?: number; bytes: Buffer }>((resolve, reject) => {
    // Without a shared agent, the request gets a connection of its own and leaves none pooled.
    request(services.origin + pathname + search, { method, headers: { host, ...headers }, agent: false }, response =>
      buffer(response).then(bytes => resolve({ status: response.statusCode, bytes }), reject),
    )
      .on('error', reject)
      .end(body)
  })
}
