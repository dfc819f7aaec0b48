/*
 * Declares the browser tools once, for both the model and the argument checks.
 * browserToolDefinitions turns the table into the function definitions offered to the model, while
 * validateBrowserToolArgs reads the same properties and required lists when a call arrives. The
 * keys also give the type of tool names and the test that browser results use for their operation.
 * A change to an entry therefore alters what is advertised and what is accepted together, except
 * for anyOf, which the checks do not read.
 */
import { workspaceViews } from '../../../../common/agent/index.ts'
import type { DynamicFunction } from '../../../../common/runtime/index.ts'
import { isKeyOf } from '../../../../lib/pure/records.ts'
import { defineTool, oneOf } from '../tool-definition.ts'

/**
 * Describes one argument. The validator reads type and enum but not items: its limits for arrays,
 * one to four non-empty strings, are written in its own code, so another kind of array needs a
 * change there too.
 */
export interface PropertySchema {
  type: string
  enum?: readonly string[]
  description?: string
  items?: PropertySchema
}

/**
 * Conditions between fields stand in anyOf for the model's benefit. The validator ignores them, so
 * each one needs a counterpart in browserToolRules: the ban on user_message_id in autonomous mode,
 * for example, is repeated in validateResume.
 */
interface BrowserToolSchema {
  description: string
  properties: Record<string, PropertySchema>
  required: string[]
  anyOf?: object[]
}

/**
 * These four objects are shared by reference between many properties, so changing one in place
 * would change every property that uses it.
 */
const string = { type: 'string' }
const number = { type: 'number' }
/**
 * Not a type that JavaScript can tell from number, so the validator tests it with
 * Number.isInteger: 1.5 is refused for offset but accepted for x.
 */
const integer = { type: 'integer' }
const boolean = { type: 'boolean' }

/**
 * Forms the enum of expect in browser_act, so a value added here is offered to the model and
 * passes the enum check at once.
 */
export const postconditions = ['url_changed', 'text', 'field_value', 'target_visible', 'target_hidden']

/** The tools of `browser-agent/v5`. A thread with a task browser gets only `workspace_show` and `research_directory`. */
export const browserToolSchemas = {
  browser_resume: {
    description: 'Take the browser back after it was handed to the user.',
    properties: { handoff_operation_id: string, mode: oneOf('autonomous', 'user_authorized'), user_message_id: string },
    required: ['handoff_operation_id', 'mode'],
    anyOf: [
      { properties: { mode: { const: 'autonomous' } }, required: ['mode'], not: { required: ['user_message_id'] } },
      { properties: { mode: { const: 'user_authorized' } }, required: ['user_message_id'] },
    ],
  },
  research_directory: {
    description:
      'List or search the curated directory of journals, databases and publishers, or look up one entry by its code.',
    properties: {
      action: oneOf('list', 'search', 'open'),
      locale: oneOf('zh-CN', 'en-US'),
      query: string,
      code: string,
      offset: integer,
    },
    required: ['action', 'locale'],
  },
  workspace_show: {
    description:
      "Bring a part of this task's workspace into the user's view, or preview one of its files. Use it when the user wants to see something. It fails while the user is not looking at the window: do not retry then.",
    properties: {
      view: oneOf(...workspaceViews),
      path: {
        type: 'string',
        description: 'The file to preview, relative to the task working directory. Only with the view "files".',
      },
    },
    required: ['view'],
  },
  browser_tabs: {
    description: "List this task's browser tabs, or read, select or close one.",
    properties: { action: oneOf('list', 'read', 'select', 'close'), tab_id: string },
    required: ['action'],
  },
  browser_capture: {
    description: 'Take a screenshot of a tab, one of its elements or a region.',
    properties: {
      tab_id: string,
      scope: oneOf('viewport', 'page', 'element', 'region'),
      show: boolean,
      annotate: boolean,
      snapshot_id: string,
      ref: string,
      x: number,
      y: number,
      width: number,
      height: number,
    },
    required: ['tab_id', 'scope'],
  },
  browser_act: {
    description: 'Perform one action in a tab, and optionally wait for its expected result.',
    properties: {
      tab_id: string,
      action: oneOf(
        'click',
        'preview',
        'fill',
        'select',
        'press_key',
        'scroll',
        'hover',
        'drag',
        'back',
        'forward',
        'reload',
        'zoom',
      ),
      target: oneOf('element', 'page'),
      snapshot_id: string,
      ref: string,
      preview_id: string,
      capture_id: string,
      x: number,
      y: number,
      to_x: number,
      to_y: number,
      delta_x: number,
      delta_y: number,
      text: string,
      value: string,
      key: string,
      zoom_factor: number,
      expect: oneOf(...postconditions),
      expect_text: string,
      expect_ref: string,
      timeout_ms: integer,
      dispatch_timeout_ms: integer,
      expect_timeout_ms: integer,
    },
    required: ['tab_id', 'action'],
    anyOf: [
      {
        properties: { tab_id: string, action: { const: 'zoom' }, zoom_factor: number },
        required: ['zoom_factor'],
        additionalProperties: false,
      },
      { properties: { action: { not: { const: 'zoom' } } }, not: { required: ['zoom_factor'] } },
    ],
  },
  browser_wait: {
    description: 'Wait until a tab has loaded, or until a text appears or disappears.',
    properties: { tab_id: string, condition: oneOf('loaded', 'text', 'text_gone'), text: string, timeout_ms: integer },
    required: ['tab_id', 'condition'],
  },
  browser_files: {
    description: 'Upload project files to a page, download files from it, or export it as a PDF.',
    properties: {
      tab_id: string,
      action: oneOf(
        'list',
        'upload',
        'start_download',
        'get_download_status',
        'download',
        'materialize_download',
        'export_pdf',
      ),
      snapshot_id: string,
      ref: string,
      paths: { type: 'array', items: string },
      path: string,
      download_id: string,
      expected_sha256: string,
      expected_content_type: string,
    },
    required: ['tab_id', 'action'],
  },
} satisfies Record<string, BrowserToolSchema>

/**
 * The table uses satisfies instead of a type annotation, which keeps its literal keys; with an
 * annotation this would widen to string. Because browserToolRules is a Record over this type, a
 * new tool does not compile until it has a rule.
 */
export type BrowserToolName = keyof typeof browserToolSchemas

export function isBrowserToolName(name: unknown): name is BrowserToolName {
  return isKeyOf(browserToolSchemas, name)
}

export const browserToolDefinitions = Object.entries<BrowserToolSchema>(browserToolSchemas).map(
  ([name, { description, properties, required, anyOf }]): DynamicFunction => {
    const definition = defineTool(name, description, properties, required)
    // defineTool is not given anyOf, so it is merged into a copy of the input schema. Tools
    // without alternatives keep their definition as it is.
    return anyOf ? { ...definition, inputSchema: { ...definition.inputSchema, anyOf } } : definition
  },
)
