/*
 * Checks the arguments of a browser action and fills in defaults that later steps rely on.
 * `validateAct` sends zoom and history actions down short paths; the others pass through fields,
 * postcondition, timeouts and locator in that order. The first broken rule throws, and the
 * argument object itself is changed along the way.
 */
import { allowOnly, type BrowserArguments, limitTimeout, refuse, requireFilled } from './argument-checks.ts'
import { postconditions } from './browser-tool-schemas.ts'

const pageKeys = ['Tab', 'Shift+Tab', 'Escape']
const waitFields = ['expect', 'expect_text', 'expect_ref', 'timeout_ms', 'dispatch_timeout_ms', 'expect_timeout_ms']
/**
 * Required fields must be present and not empty. Optional ones are merely allowed, so a `fill`
 * with an empty text passes.
 */
const actionFields: Record<string, { required?: string[]; optional?: string[] }> = {
  fill: { optional: ['text'] },
  select: { required: ['value'] },
  press_key: { required: ['key'] },
  scroll: { optional: ['delta_x', 'delta_y'] },
  drag: { required: ['to_x', 'to_y'] },
}

export function validateAct(args: BrowserArguments): void {
  const action = String(args.action)
  if (action === 'zoom') validateZoom(args)
  else if (['back', 'forward', 'reload'].includes(action)) allowOnly(args, ['tab_id', 'action'])
  else {
    validateFields(args, action)
    validatePostcondition(args)
    validateTimeouts(args)
    if (action === 'scroll') completeDeltas(args)
    validateLocatorKind(args, action)
  }
}

function validateZoom(args: BrowserArguments): void {
  allowOnly(args, ['tab_id', 'action', 'zoom_factor'])
  requireFilled(args, 'zoom_factor')
  // Text that is no number becomes NaN, fails both comparisons and is refused like 80.
  if (Number(args.zoom_factor) >= 0.5 && Number(args.zoom_factor) <= 2) return
  refuse(args, 'zoom_factor', 'number_out_of_range', {
    allowed: { minimum: 0.5, maximum: 2 },
    next_action:
      'Use an absolute zoom factor from 0.5 to 2; 0.8 means 80% and 1 means 100%. Do not send a percentage such as 80.',
  })
}

function validateFields(args: BrowserArguments, action: string): void {
  if (args.target === 'page' && (action !== 'press_key' || !pageKeys.includes(String(args.key)))) {
    refuse(args, 'target', 'page_target_only_allows_navigation_keys', { allowed: pageKeys })
  }
  const locator = locatorFields(args)
  requireFilled(args, ...locator)
  const { required = [], optional = [] } = actionFields[action] ?? {}
  const target = args.target === 'element' ? ['target'] : []
  // The locator chosen above decides what is allowed. A call with both `preview_id` and `ref` is
  // refused for `ref`, so two ways of locating can't be mixed.
  allowOnly(args, ['tab_id', 'action', ...target, ...locator, ...required, ...optional, ...waitFields])
  requireFilled(args, ...required)
  // Matters for `scroll`, which may otherwise go without a `ref`.
  if (args.target === 'element') requireFilled(args, 'ref')
}

/**
 * The first match wins: page, preview, capture, then snapshot. A scroll without `ref` needs just
 * the snapshot.
 */
function locatorFields(args: BrowserArguments): string[] {
  if (args.target === 'page') return ['target', 'snapshot_id']
  if (args.preview_id !== undefined) return ['preview_id']
  if (args.capture_id !== undefined) return ['capture_id', 'x', 'y']
  return args.action === 'scroll' && args.ref === undefined ? ['snapshot_id'] : ['snapshot_id', 'ref']
}

function validatePostcondition(args: BrowserArguments): void {
  if (args.expect === undefined) {
    // `dispatch_timeout_ms` is left out because it may stand without an `expect`.
    if (['expect_text', 'expect_ref', 'timeout_ms', 'expect_timeout_ms'].some(field => args[field] !== undefined)) {
      refuse(args, 'expect', 'postcondition_fields_require_expect', { allowed: postconditions })
    }
    return
  }
  if (args.action === 'preview')
    refuse(args, 'expect', 'preview_has_no_postcondition', { allowed: 'omitted for action=preview' })
  if (args.expect === 'text' || args.expect === 'field_value') requireFilled(args, 'expect_text')
  // `text` needs only its text and `url_changed` needs neither field, while `field_value` needs
  // both a text and a ref.
  if (args.expect !== 'text' && args.expect !== 'url_changed') requireFilled(args, 'expect_ref')
}

function validateTimeouts(args: BrowserArguments): void {
  limitTimeout(args, 'timeout_ms')
  limitTimeout(args, 'expect_timeout_ms')
  limitTimeout(args, 'dispatch_timeout_ms', 5000)
  if (args.timeout_ms === undefined) return
  // A `timeout_ms` of 8000 alone also sets `expect_timeout_ms` to 8000. Together with an
  // `expect_timeout_ms` of 5000 it is refused. This must follow the postcondition check, which
  // looks at what the caller sent.
  args.expect_timeout_ms ??= args.timeout_ms
  if (args.expect_timeout_ms !== args.timeout_ms) {
    refuse(args, 'expect_timeout_ms', 'conflicts_with_timeout_ms', {
      allowed: 'equal to timeout_ms or omit timeout_ms',
    })
  }
}

function completeDeltas(args: BrowserArguments): void {
  // Zero and missing count alike here. A `delta_y` of 300 alone passes, and `delta_x` then becomes
  // 0.
  if (!args.delta_x && !args.delta_y) {
    refuse(args, 'delta_x/delta_y', 'one_non_zero_delta_required', {
      allowed: 'delta_x or delta_y non-zero',
      received_type: 'number_pair',
    })
  }
  args.delta_x ??= 0
  args.delta_y ??= 0
}

function validateLocatorKind(args: BrowserArguments, action: string): void {
  if (args.preview_id !== undefined && action !== 'click') {
    refuse(args, 'preview_id', 'only_click_can_consume_preview', { allowed: 'action=click' })
  }
  if (args.capture_id !== undefined && ['fill', 'select', 'press_key'].includes(action)) {
    refuse(args, 'capture_id', 'capture_coordinates_cannot_edit_or_press', {
      allowed: 'omit capture_id for this action',
    })
  }
  // A drag that names its element by snapshot and `ref` passes the field check and is stopped
  // here, as it needs a capture.
  if (args.capture_id === undefined && action === 'drag') {
    refuse(args, 'capture_id', 'drag_requires_capture_coordinates', { allowed: 'capture_id' })
  }
}
