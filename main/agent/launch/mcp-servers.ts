/*
 * Turns an account's tool server configuration into launch lines for the runtime. The stored file
 * decides which of the two servers appear, and the service origin gives the cloud server its
 * address. The cloud server's name is returned beside the lines, because it differs from home to
 * home and a caller can't know it beforehand.
 */
import { realpath } from 'node:fs/promises'
import { sha256Hex } from '../../../lib/sha256.ts'
import { type McpConfig, readMcpConfig } from './mcp-config-file.ts'
import { overrideLines } from './override-lines.ts'

const cloudApps = [
  'rdkit-descriptors',
  'blastp',
  'tape-embeddings',
  'prottrans-embeddings',
  'esm2-embeddings',
  'proteinmpnn',
  'rfdiffusion',
  'deepmine',
  'esp',
  'esmfold2',
  'openmm',
  'cell2location',
  'deepvariant',
]

/**
 * One run scope for each of the 13 apps and five general ones make 18, the number that the test
 * expects. Adding an app changes both.
 */
const cloudScopes = [
  'apps:read',
  ...cloudApps.map(app => `apps:${app}:run`),
  'runs:read',
  'runs:cancel',
  'artifacts:read',
  'artifacts:write',
]

/**
 * Used for the callback address and for the port setting, which must agree.
 */
const callbackPort = 43821

interface McpLaunchConfig {
  config: string[]
  cloudName: string | null
}

/**
 * An invalid file makes this throw, so the launch fails instead of going on without the servers.
 */
export async function mcpLaunchConfig(home: string, serviceOrigin: string): Promise<McpLaunchConfig> {
  const { cloud, local } = await readMcpConfig(home)
  // Credentials are stored under the server's name, so each account's home has a name of its own.
  const cloudName = cloud ? `virelo_cloud_${sha256Hex(await realpath(home)).slice(0, 24)}` : null
  // With cloud off nothing is spread, and an undefined `local` is left out by overrideLines, so no
  // servers means no lines. The name holds only letters, digits and underscores and needs no
  // quotes in a TOML key.
  const config = overrideLines({
    ...(cloud && { mcp_oauth_credentials_store: 'keyring', [`mcp_servers.${cloudName}`]: cloudServer(serviceOrigin) }),
    'mcp_servers.virelo_local': local && localServer(local),
  })
  return { config, cloudName }
}

function cloudServer(serviceOrigin: string) {
  return {
    url: `${serviceOrigin}/mcp`,
    enabled: true,
    required: false,
    startup_timeout_sec: 15,
    tool_timeout_sec: 30,
    scopes: cloudScopes,
    oauth: {
      client_id: 'vrd-mcp-cli',
      callback_url: `http://127.0.0.1:${callbackPort}/oauth/callback`,
      callback_port: callbackPort,
    },
  }
}

function localServer({ python, repository }: NonNullable<McpConfig['local']>) {
  return {
    command: python,
    args: ['-m', 'services.local_mcp'],
    cwd: repository,
    enabled: true,
    required: false,
    startup_timeout_sec: 15,
    tool_timeout_sec: 10,
    enabled_tools: ['list_local_apps', 'sequence_statistics'],
  }
}
