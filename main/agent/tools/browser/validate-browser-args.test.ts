/*
 * Runs the argument validator on inputs that each break one rule, and compares the reported field
 * and reason. A final test covers the defaults added to a valid action. The cases go through
 * validateBrowserToolArgs, so they also exercise the order of its checks.
 */
import { expect, test } from 'vitest'
import type { BrowserToolName } from './browser-tool-schemas.ts'
import { validateBrowserToolArgs } from './validate-browser-args.ts'

const tab = { tab_id: 'tab' }
/**
 * Contains the tab as well, so cases that use it start with a complete element reference.
 */
const element = { ...tab, snapshot_id: 's', ref: 'r' }
const locale = { locale: 'zh-CN' }

// Each row gives the tool, its arguments, the field blamed and the reason. Several sit right at a
// boundary: 20,001 characters is one over the text limit, and a width of 0 is just too small. The
// field named constructor shows that a name inherited from Object.prototype does not count as
// documented.
test.each<[BrowserToolName, unknown, string | undefined, string]>([
  ['workspace_show', [], undefined, 'object_required'],
  ['workspace_show', {}, 'view', 'required'],
  ['workspace_show', { view: 'chat', constructor: 1 }, 'constructor', 'unknown_field'],
  ['workspace_show', { view: 'settings' }, 'view', 'unsupported_value'],
  ['workspace_show', { view: 'web', path: 'a' }, 'path', 'field_not_allowed_for_view'],
  ['workspace_show', { view: 'files', path: 'a\0' }, 'path', 'nul_not_allowed'],
  ['workspace_show', { view: 'files', path: 'a'.repeat(20_001) }, 'path', 'string_length_out_of_range'],
  ['research_directory', { ...locale, action: 'open', query: 'a' }, 'query', 'field_not_allowed_for_action'],
  [
    'research_directory',
    { ...locale, action: 'search', query: 'a', offset: -1 },
    'offset',
    'non_negative_integer_required',
  ],
  ['browser_resume', { handoff_operation_id: 'h', mode: 'user_authorized' }, 'user_message_id', 'required'],
  ['browser_tabs', { action: 'close', tab_id: '' }, 'tab_id', 'non_empty_required'],
  [
    'browser_capture',
    { ...tab, scope: 'region', snapshot_id: 's', x: 0, y: 0, width: 0, height: 1 },
    'region',
    'non_negative_coordinates_and_positive_size_required',
  ],
  ['browser_act', { ...tab, action: 'zoom', zoom_factor: 80 }, 'zoom_factor', 'number_out_of_range'],
  [
    'browser_act',
    { ...tab, action: 'press_key', target: 'page', key: 'Enter' },
    'target',
    'page_target_only_allows_navigation_keys',
  ],
  ['browser_act', { ...element, action: 'click', timeout_ms: 500 }, 'expect', 'postcondition_fields_require_expect'],
  ['browser_act', { ...element, action: 'scroll', delta_y: 0 }, 'delta_x/delta_y', 'one_non_zero_delta_required'],
  ['browser_act', { ...element, action: 'drag', to_x: 1, to_y: 1 }, 'capture_id', 'drag_requires_capture_coordinates'],
  ['browser_wait', { ...tab, condition: 'loaded', timeout_ms: 0 }, 'timeout_ms', 'integer_out_of_range'],
  ['browser_files', { ...element, action: 'upload', paths: [''] }, 'paths', 'array_item_invalid'],
  [
    'browser_files',
    { ...element, action: 'start_download', expected_sha256: 'abc' },
    'expected_sha256',
    'sha256_hex_required',
  ],
])('%s, case %#', (tool, args, field, reason) => {
  // A value that is not an object has no field to blame, so the expectation leaves field out
  // instead of demanding undefined.
  const details = expect.objectContaining({ reason, ...(field && { field }) })
  expect(() => validateBrowserToolArgs(tool, args)).toThrow(expect.objectContaining({ details }))
})

test('an action gets the delta and the time limit that it left out', () => {
  // Only delta_y and the general timeout_ms are given; the validator has to fill in delta_x as 0
  // and copy 500 to expect_timeout_ms.
  const scroll = { ...tab, action: 'scroll', snapshot_id: 's', delta_y: 3, expect: 'url_changed', timeout_ms: 500 }
  expect(validateBrowserToolArgs('browser_act', scroll)).toMatchObject({ delta_x: 0, expect_timeout_ms: 500 })
})
