/*
 * Builds the configuration lines and environment variables for a runtime that talks to a test
 * model, in one variant for the gateway and one for a user's own endpoint. Both put their provider
 * settings between the same opening and closing lines. Each first defines the provider with an
 * address that can't be reached, and a later line sets its base_url again, to the test model.
 * Nothing is started here: the caller passes the result on to whatever launches the runtime.
 */
import type { TestModel } from './test-model.ts'

export const testModelId = 'test-model'

const hiddenVariables = [
  'VRD_MODEL_API_KEY',
  'VRD_IMAGE_FILES_V1',
  'VIRELO_IMAGE_FILES_BASE_URL',
  'VRD_BLOCKING_HITL',
  'VIRELO_RETIRED_DYNAMIC_TOOLS',
]

const commonLines = [
  'model_provider="vrd"',
  `model="${testModelId}"`,
  'compact_prompt="Write the hand-off summary."',
  'web_search="disabled"',
  'features.code_mode={enabled=true,input_format="json"}',
  'tools.update_plan.enabled=true',
  `shell_environment_policy.exclude=${JSON.stringify(hiddenVariables)}`,
  'features.memories=false',
  'memories.generate_memories=false',
  'memories.use_memories=false',
]

/**
 * Expands to nine lines, from `features.plugins=false` to `otel.metrics_exporter="none"`.
 */
const lastLines = [
  ...['features.plugins', 'features.remote_plugin', 'features.apps'].map(key => `${key}=false`),
  ...['analytics.enabled', 'feedback.enabled', 'check_for_update_on_startup'].map(key => `${key}=false`),
  ...['otel.exporter', 'otel.trace_exporter', 'otel.metrics_exporter'].map(key => `${key}="none"`),
]

const commonEnv = { VRD_BLOCKING_HITL: '1', VIRELO_RETIRED_DYNAMIC_TOOLS: '["vrd_cloud_drive_reference"]' }

/**
 * The members are joined with commas behind a fixed comma, so at least one is needed: `a=1` and
 * `b=2` end the table as `supports_websockets=false,a=1,b=2}`.
 */
const providerLine = (...members: string[]) =>
  `model_providers.vrd={name="VRD model service",wire_api="responses",requires_vendor_auth=false,supports_websockets=false,${members.join()}}`

/** The lines and variables with which the desktop starts a session's runtime on the gateway. The model is its proxy. */
export function gatewayLaunch(model: Pick<TestModel, 'url'>) {
  // The `.invalid` domain is reserved and never resolves, so a request that went here instead of
  // to the test model would fail.
  const gateway = 'https://gateway.invalid/api/model/v1'
  return {
    lines: [
      ...commonLines,
      providerLine(
        `base_url="${gateway}"`,
        'env_key="VRD_MODEL_API_KEY"',
        'http_headers={"X-VRD-Gateway-Error-Contract"="2"}',
      ),
      'model_reasoning_effort="high"',
      'model_reasoning_summary="auto"',
      `model_providers.vrd.base_url="${model.url}"`,
      'model_providers.vrd.request_max_retries=0',
      'model_providers.vrd.stream_max_retries=0',
      'model_providers.vrd.stream_idle_timeout_ms=840000',
      `shell_environment_policy.exclude=${JSON.stringify([...hiddenVariables, 'VIRELO_MODEL_TRANSPORT_PROXY_URL'])}`,
      ...lastLines,
    ],
    env: {
      ...commonEnv,
      VRD_MODEL_API_KEY: 'test-key',
      VRD_IMAGE_FILES_V1: '1',
      VIRELO_IMAGE_FILES_BASE_URL: gateway,
      VIRELO_MODEL_TRANSPORT_PROXY_URL: model.url,
    },
  }
}

/** The same for a user's own endpoint. */
export function directLaunch(model: Pick<TestModel, 'url'>) {
  // Only the origin of the model's URL is kept, so a path in it is dropped here, while the gateway
  // variant uses the URL whole.
  return {
    lines: [
      ...commonLines,
      providerLine('base_url="https://endpoint.invalid/v1"', 'request_max_retries=0', 'stream_max_retries=0'),
      `model_providers.vrd.base_url="${new URL(model.url).origin}"`,
      'model_providers.vrd.http_headers={Authorization="Bearer proxy-token"}',
      ...lastLines,
    ],
    env: { ...commonEnv, VRD_IMAGE_FILES_V1: '0', VIRELO_IMAGE_FILES_BASE_URL: '' },
  }
}
