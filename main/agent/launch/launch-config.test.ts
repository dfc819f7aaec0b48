/*
 * Tests how the launch settings of the agent runtime are built, mostly by looking at the settings
 * themselves. Two tests go further: they start a runtime client with them and let it talk to a
 * test model, to see what reaches the model and what a command can find out. The helpers for
 * threads and models register their clean-up with the running test, so they must be called inside
 * one.
 */
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { expect, onTestFinished, test } from 'vitest'
import type { AgentPolicy } from '../../../common/settings/index.ts'
import { call, RuntimeClient, TestModel, TestThread } from '../../../tests/support/runtime/index.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { buildRuntimeLaunchConfig, type LaunchRequest } from './launch-config.ts'
import { buildModelCatalog, writeModelCatalog } from './model-catalog.ts'
import { directProxyLaunchConfig, gatewayProxyLaunchConfig } from './model-provider.ts'
import type { ModelSettings } from './model-settings.ts'
import { multiAgentRuntimeConfig } from './multi-agent-config.ts'
import { joinLaunchConfigs, overrideLines, type RuntimeLaunchConfig } from './override-lines.ts'
import { approvalPolicyFor, cloudPermissionPolicy } from './permissions.ts'

const serviceOrigin = 'http://127.0.0.1:47820'
const policy: AgentPolicy = { version: 1, multiAgentVersion: 'v2', memoryVersion: 'v2', maxConcurrentSubagents: 3 }
const gateway: ModelSettings = {
  url: `${serviceOrigin}/api/model/v1`,
  apiKey: 'account-token',
  model: 'test-model',
  image_files: { enabled: true, credential_mode: 'independent' },
}
const direct: ModelSettings = {
  url: 'https://models.example/v1',
  apiKey: 'own-key',
  model: 'test-model',
  transport: 'direct',
  protocol: 'chat-completions',
}
const memories = {
  protocolVersion: 1,
  version: 2,
  extractModel: 'small',
  consolidationModel: 'test-model',
  consolidationEffort: 'low',
} as const

async function aLaunch(request: Partial<LaunchRequest> = {}) {
  const userData = await temporaryFolder()
  const home = join(userData, 'divur-accounts', 'ada')
  // The request is spread last, so a test can replace any default, including the gateway settings.
  const launch = await buildRuntimeLaunchConfig({ userData, serviceOrigin, home, settings: gateway, ...request })
  return { userData, home, launch }
}

async function aThread(home: string, { config, env }: RuntimeLaunchConfig) {
  const client = new RuntimeClient({ home, lines: config, env })
  onTestFinished(async () => void (await client.stop()))
  await client.initialize()
  const settings = { config: multiAgentRuntimeConfig(policy), ...approvalPolicyFor('workspace').thread }
  return TestThread.start(client, { cwd: await temporaryFolder(), ...settings })
}

async function aModel() {
  const model = await TestModel.start()
  onTestFinished(() => model.close())
  return model
}

test('on the gateway the runtime asks the proxy, and its commands find no secret', async () => {
  const { userData, home, launch } = await aLaunch({ policy, env: { SCIENCE: 'ready' } })
  // These folders are made after the settings were built. A plain mkdir fails on an existing
  // folder, so the test also relies on the build not creating them.
  for (const folder of ['local-secrets', 'chromium']) {
    await mkdir(join(userData, folder))
    await writeFile(join(userData, folder, 'file'), 'top-secret')
  }
  const model = await aModel()
  const thread = await aThread(home, joinLaunchConfigs(launch, gatewayProxyLaunchConfig(model.url)))
  // One command tries three things: to read the secret files, to plant a file beside them and to
  // print the environment. The semicolons let the later steps run when an earlier one fails.
  model.script(call('run_command', { command: `cat ${userData}/*/file; touch ${userData}/planted; env` }))

  expect((await thread.run('Look around')).status).toBe('completed')

  const [command] = await thread.items('commandExecution')
  // Shows that the environment was really printed; without this, the missing secrets below would
  // prove nothing.
  expect(command?.aggregatedOutput).toContain('SCIENCE=ready')
  expect(command?.aggregatedOutput).not.toMatch(/top-secret|account-token|api\/model/)
  await expect(stat(join(userData, 'planted'))).rejects.toThrow('ENOENT')
  // The key that the command couldn't find still has to arrive at the model as the bearer token.
  expect(model.requests[0]?.headers).toMatchObject({
    authorization: 'Bearer account-token',
    'x-vrd-gateway-error-contract': '2',
  })
})

test('for an own endpoint the runtime gets the proxy token, off the command line, and never the key', async () => {
  const { home, launch } = await aLaunch({ settings: direct })
  const model = await aModel()
  const whole = joinLaunchConfigs(launch, directProxyLaunchConfig(model.url, 'proxy-token'))

  await (await aThread(home, whole)).run('Hello')

  expect(model.requests[0]?.headers.authorization).toBe('Bearer proxy-token')
  expect(model.requests[0]?.body.reasoning).toBeUndefined()
  expect(whole.config.join()).not.toContain('proxy-token')
  // The proxy token may travel outside the config lines, but the user's own key may be nowhere, so
  // the whole object is searched.
  expect(JSON.stringify(whole)).not.toContain('own-key')
})

test('a runtime without a model is still kept from the secrets', async () => {
  const { launch } = await aLaunch({ settings: null })
  // Only the names before the equals sign are compared. Exact equality also shows that no line
  // about a model slipped in.
  expect(launch.config.map(line => line.split('=')[0])).toEqual(['sandbox.hidden_folders', 'sandbox.guarded_folders'])
})

test.each([
  [{ policy, settings: { ...gateway, memories } }, true],
  [{ policy }, false],
  [{ settings: { ...gateway, memories } }, false],
])('memory needs both a policy and its models: %#', async (request, isOn) => {
  // When memory is off, the line must still be there and say false.
  expect((await aLaunch(request)).launch.config).toContain(`features.memories=${isOn}`)
})

// Each row spoils one setting of a valid gateway. The first keeps the gateway's path but uses
// another port than the service origin.
test.each([
  [{ url: 'http://127.0.0.1:1/api/model/v1' }, 'IMAGE_FILES_PROVIDER_NOT_SUPPORTED'],
  [{ image_files: { enabled: true, credential_mode: 'shared' } }, 'IMAGE_FILES_SHARED_RETENTION_ACK_REQUIRED'],
  [{ image_files: { ...gateway.image_files, more: 1 } }, 'Invalid image_files configuration'],
  [{ experimental_supported_tools: [''] }, 'Invalid experimental_supported_tools'],
  [{ apply_patch_tool_type: 'function' }, 'Invalid apply_patch_tool_type'],
  [{ memories: { ...memories, extractModel: ' ' } }, 'INVALID_MEMORY_MODELS'],
])('%j fails the start', async (fields, message) => {
  // The cast lets the rows hold values that the type forbids.
  await expect(aLaunch({ policy, settings: { ...gateway, ...fields } as ModelSettings })).rejects.toThrow(message)
})

test('any text survives as a value', () => {
  // Backslashes, quotes, a line break, a control character and Chinese text each could break a
  // hand-written TOML string. An independent parser has to give them back unchanged, both as a
  // plain value and inside a list.
  const text = 'C:\\数据 "a"\n}\x7f'
  expect(parse(overrideLines({ table: { text, list: [text] } }).join())).toEqual({ table: { text, list: [text] } })
})

test('the catalogue gives each model once, with its own abilities', () => {
  // The memory settings name test-model a second time, for consolidation, yet the list must hold
  // exactly two entries.
  const { models } = buildModelCatalog(
    {
      ...gateway,
      capabilities: { maxInputTokens: 1_000_000, inputModalities: ['text'] },
      reasoningEfforts: ['high', 'max'],
      memories,
      memoryCapabilities: { small: { capabilities: { maxInputTokens: 8000 } } },
    },
    'v2',
  )
  expect(models).toMatchObject([
    { slug: 'test-model', context_window: 272_000, input_modalities: ['text'], default_reasoning_level: 'high' },
    { slug: 'small', context_window: 8000, default_reasoning_level: null, multi_agent_version: 'v1' },
  ])
})

test('connections that start at once share one catalogue file, and a damaged one is mended', async () => {
  const home = await temporaryFolder()
  // Both writers run at the same time and must arrive at the same path without failing.
  const [path, same] = await Promise.all([writeModelCatalog(home, gateway), writeModelCatalog(home, gateway)])
  expect(same).toBe(path)
  // Another multi-agent version changes the catalogue, so it needs a file of its own.
  expect(await writeModelCatalog(home, gateway, 'v2')).not.toBe(path)

  // Half a JSON object stands for a damaged file. Writing the same catalogue again must repair it,
  // not accept it because the path exists.
  await writeFile(path, '{')
  await writeModelCatalog(home, gateway)
  expect(JSON.parse(await readFile(path, 'utf8')).models).toHaveLength(1)
})

test('a remote permission never opens the sandbox', () => {
  expect(cloudPermissionPolicy('read_only').turn.sandboxPolicy).toEqual({ type: 'readOnly' })
  expect(cloudPermissionPolicy('workspace_auto').thread).toMatchObject({ sandbox: 'workspace-write' })
  // An unknown permission throws instead of falling back to a default.
  expect(() => cloudPermissionPolicy('everything')).toThrow('INVALID_CLOUD_PERMISSION')
})
