/*
 * Checks how the answer of the gateway's model list becomes a catalogue and the settings for one
 * model. Each test signs in an account against a scripted service, gives that service one
 * directory answer and compares the result or the failure text. The cases cover untidy entries,
 * abilities, memory and the answers from which no model can be chosen.
 */
import { expect, test } from 'vitest'
import { anna, aSignedInAccount, failureOf, origin, tokenOf } from '../account.fixture.ts'
import { endlessBody, json } from '../scripted-service.fixture.ts'

async function aDirectory(answer: object) {
  const { service, modelDirectory } = await aSignedInAccount()
  // Stays in place for the whole test, because the directory is requested anew with each call.
  service.on('GET /api/model/v1/models', () => answer)
  return modelDirectory
}

const memories = {
  protocol_version: 1,
  version: 2,
  extract_model: 'small',
  consolidation_model: 'large',
  consolidation_effort: 'high',
}

// The null entry, the id of 201 characters and the second "large" are dropped. A blank name gives
// way to a built-in label, and a blank description is left out. The long name loses its leading
// space and is then cut from 81 characters to 80, and the repeated effort is listed once.
test('the catalogue lists each well-named model once, with a label', async () => {
  const directory = await aDirectory({
    default_model: 'not-listed',
    data: [
      null,
      { id: 'x'.repeat(201) },
      { id: 'vrd-default', display_name: '  ', description: ' ' },
      { id: 'large', display_name: ` ${'名'.repeat(81)}`, description: '慢', reasoning_efforts: ['max', 'low', 'max'] },
      { id: 'large', max_input_tokens: -1 },
    ],
  })
  // The strict comparison also fails on keys that hold undefined, so absent details must be left
  // out altogether. The default falls to a listed model, since the one named by the service isn't
  // listed.
  expect(await directory.gatewayModels()).toStrictEqual({
    defaultModel: 'vrd-default',
    models: [
      { id: 'vrd-default', label: 'DeepSeek-Flash' },
      { id: 'large', label: '名'.repeat(80), description: '慢', reasoningEfforts: ['max', 'low'] },
    ],
  })
})

test('the settings of a model hold what the runtime needs, memory and search included', async () => {
  const large = { id: 'large', input_modalities: ['text', 'image'], apply_patch_tool_type: null }
  // Only the models in vrd_models can be chosen. "small" stands in data alone, so choosing it
  // fails further down, yet its limit of 100 output tokens still appears among the memory
  // capabilities.
  const directory = await aDirectory({
    vrd_models: [{ id: 'plain' }, large],
    default_model: 'large',
    data: [{ id: 'small', max_output_tokens: 100 }, large],
    capabilities: { memories, web_search: { version: 1 } },
  })
  // The null must survive as null. It differs from a missing value, for which the model "plain"
  // below gets "freeform".
  const capabilities = { inputModalities: ['text', 'image'], applyPatchToolType: null }
  expect(await directory.gatewayModel()).toStrictEqual({
    url: `${origin}/api/model/v1`,
    apiKey: tokenOf(anna),
    image_files: { enabled: true, credential_mode: 'independent' },
    model: 'large',
    capabilities,
    memories: {
      protocolVersion: 1,
      version: 2,
      extractModel: 'small',
      consolidationModel: 'large',
      consolidationEffort: 'high',
    },
    memoryCapabilities: { small: { capabilities: { maxOutputTokens: 100 } }, large: { capabilities } },
    webSearch: true,
    apply_patch_tool_type: null,
    supports_search_tool: false,
  })
  expect(await directory.gatewayModel('plain')).toMatchObject({ apply_patch_tool_type: 'freeform' })
  expect(await failureOf(directory.gatewayModel('small'))).toBe('MODEL_UNAVAILABLE 所选模型当前不可用，请重新选择。')
  expect(await failureOf(directory.gatewayModel('a b'))).toBe('INVALID_INPUT 无效模型。')
  // Wrapped in a function because this method throws at once instead of returning a rejected
  // promise.
  expect(await failureOf(() => directory.gatewayImageSettings('another-account'))).toBe('SESSION_CHANGED 账户已变更。')
})

test('memory isn’t offered with a model that the gateway doesn’t serve', async () => {
  // The memory settings name "small" and "large", and only "large" is served. One missing model is
  // enough to leave memory out, while the model itself stays usable.
  const directory = await aDirectory({ data: [{ id: 'large' }], capabilities: { memories } })
  expect(await directory.gatewayModel()).not.toHaveProperty('memories')
})

// A vrd_models that is null or empty doesn't fall back to data, though data has a model. In the
// fifth case "a" is sound, but the faulty "b" spoils the whole directory. The endless body runs
// into the size limit and is reported as malformed.
test.each<[object, string]>([
  [json(403), '当前账号没有可用会员或模型权限，请在账户中查看会员。'],
  [json(401), '模型目录暂不可用。'],
  [{ vrd_models: null, data: [{ id: 'a' }] }, '模型目录格式无效，请稍后重试。'],
  [endlessBody().response, '模型目录格式无效，请稍后重试。'],
  [{ data: [{ id: 'a' }, { id: 'b', input_modalities: ['image'] }] }, '模型能力配置无效，请联系管理员检查。'],
  [{ data: [{ id: 'a', reasoning_efforts: [] }] }, '模型能力配置无效，请联系管理员检查。'],
  [{ vrd_models: [], data: [{ id: 'a' }] }, '当前会员没有可用模型，请检查后台套餐的允许模型配置。'],
])('no model is chosen from directory %#', async (answer, message) => {
  expect(await failureOf((await aDirectory(answer)).gatewayModel())).toBe(`MODEL_UNAVAILABLE ${message}`)
})
