/*
 * Assembles a session manager for a computer with a single account, giving fixed answers where a
 * desktop reads live ones: the account key, the revision and the settings stay the same
 * throughout. Model settings come from the service link, and a vault rooted in the user data
 * folder does the sealing.
 */
import { join } from 'node:path'
import { defaultAppSettings } from '../../common/settings/index.ts'
import type { BulkSealer } from '../../lib/files/sealed-store.ts'
import { newId, systemClock } from '../../lib/pure/clock.ts'
import { sha256Hex } from '../../lib/sha256.ts'
import { type AgentHost, patientRequest, RuntimeClient } from '../agent/index.ts'
import { LocalStorageVault } from '../core/index.ts'
import { cloudPlanResultAdapter } from '../remote/index.ts'
import { SessionManager } from '../sessions/index.ts'
import type { ServiceLink } from './service-link.ts'

/** The build sets it. */
declare const HOST_VERSION: string

/** No window shows this computer's settings, so nothing is on that would need one to be switched off. */
const settings = {
  ...defaultAppSettings(),
  hitlWaitMode: 'manual',
  longTermMemoryEnabled: false,
  webSearchEnabled: false,
  agentBrowserToolsEnabled: false,
} as const

/** The desktop's session manager, for one account that never changes, and without browser, drive or plans client. */
export async function openCloudSessions(link: ServiceLink, userData: string, runtimeBinary: string) {
  // Derived from the computer id and not from the token, so that a later start, which has another
  // token, arrives at the same key.
  const accountKey = sha256Hex(link.identity.computerId)
  const agentHost: AgentHost = {
    binary: runtimeBinary,
    homeRoot: join(userData, 'accounts'),
    userData,
    serviceOrigin: link.origin,
    authorize: async () => accountKey,
    models: { read: (_accountKey, selection) => link.modelSettings(selection) },
    createClient: launch => new RuntimeClient(launch, HOST_VERSION),
    request: patientRequest,
  }
  const sessionManager = new SessionManager({
    agentHost,
    sealer: await openSealer(userData),
    appSettings: { read: async () => ({ accountRevision: 1, settings }) },
    localAuthorize: () => accountKey,
    // The same 1 that appSettings.read reports above, so the two agree at every read.
    accountRevision: () => 1,
    modelFreeCatalog: false,
    clock: systemClock,
    newId,
  })
  sessionManager.events.on('diagnostic', failure => console.error(failure))
  // The adapter needs the session manager, which itself needs agentHost, so this field can be
  // filled in only after both exist.
  agentHost.localPlanAdapter = cloudPlanResultAdapter(sessionManager)
  return sessionManager
}

async function openSealer(root: string): Promise<BulkSealer> {
  // Rejects whatever it is given, so that no other way of decrypting stands in for the vault's
  // own.
  const decryptLegacy = () => Promise.reject(new Error('The file is not sealed'))
  // Nobody keeps the abort controller, so this signal is never aborted, and the empty callback
  // drops what it is told.
  const vault = await LocalStorageVault.create({ root, decryptLegacy, signal: new AbortController().signal }, () => {})
  return {
    encrypt: async text => vault.encrypt(text),
    encryptInto: (file, pieces) => vault.encryptInto(file, pieces),
    decrypt: bytes => vault.decrypt(bytes),
  }
}
