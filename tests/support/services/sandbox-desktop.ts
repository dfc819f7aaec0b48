/*
 * Signs a test account in to the local test services and builds the sandbox's job client and agent
 * tool on that session. Both share one account, one request object and one sealer, and the tool
 * works through the same job client that the caller gets back. The submission helper prepares the
 * other side: the project and the file it names must exist in the office under the account that
 * later submits.
 */
import { join } from 'node:path'
import type { SandboxSubmission } from '../../../common/components/index.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import { createAccountServices } from '../../../main/account/account-services.ts'
import { SandboxTool } from '../../../main/components/sandbox/agent/sandbox-tool.ts'
import { SandboxJobClient } from '../../../main/components/sandbox/job-client.ts'
import { createDevelopmentSealer } from '../../../main/core/storage/development-sealer.ts'
import { sampleProteins } from '../../../services/sandbox/samples.ts'
import type { TestAccount, TestServices } from '../services.ts'

/** The sandbox's part of the main process, signed in. A second one in the same folder plays a restart. */
export async function aSandboxDesktop(services: TestServices, folder: string, user: TestAccount, send = fetch) {
  const { account, sandboxRequests, signInDesk } = createAccountServices({
    store: {
      // Nothing is remembered between calls, so a second desktop in the same folder has to sign in
      // afresh.
      read: async () => undefined,
      write: async () => {},
      clear: async () => {},
      accountNamespace: async ({ legacy }) => legacy,
    },
    service: { environment: 'develop', origin: services.origin },
    version: '0.1.0',
    clock: systemClock,
    network: { fetch: send },
  })
  // Takes any account, so a test can change users while `jobs` and `tool` keep their shared
  // `account`.
  const signIn = ({ phone, password }: TestAccount) => signInDesk.login({ phone, password })
  await signIn(user)
  const shared = { account, sandboxRequests, sealer: createDevelopmentSealer(folder) }
  const jobs = new SandboxJobClient({ ...shared, folder: join(folder, 'ledger') })
  const tool = new SandboxTool({ ...shared, jobs, clock: systemClock, folder: join(folder, 'agent') })
  return { ...shared, jobs, tool, signIn }
}

/** Gives the account a project and a FASTA file, and returns a submission that clusters that. */
export function aClustering({ office }: TestServices, user: TestAccount): SandboxSubmission {
  const name = 'proteins.fasta'
  const { id } = office.assets.add(user.id, { name, bytes: Buffer.from(sampleProteins) })
  const projectId = office.sandbox.projects.add(user.id, '聚类')
  return { projectId, appId: 'cdhit', version: '1', values: {}, assets: { sequences: { id, name, scope: 'library' } } }
}
