/*
 * Declares the tools for remote sandbox jobs. They form a chain in which one call yields the ID
 * for the next: an app, its manifest, prepared inputs, a submitted job, and finally its artifacts.
 * The schemas check single fields; the order of the calls is conveyed by the descriptions.
 */
import { defineTool, oneOf, text } from '../tool-definition.ts'

/**
 * One schema for app, version, job and artifact IDs, without a description: the argument's name
 * has to tell the model which is meant.
 */
const id = text(4096)
/**
 * An open map with text values, used for both `values` and `prepared`. A number is therefore sent
 * as text, as in `{"cells": "500"}`.
 */
const textsByKey = { type: 'object', additionalProperties: { type: 'string' } }

/**
 * When inputs are prepared, only `source` is required, because either `path` or `assetId` goes
 * with it and the schema does not express that choice. Submitting requires both maps, so a job
 * without files still sends an empty `prepared`.
 */
export const sandboxToolDefinitions = [
  defineTool(
    'vrd_sandbox_list_apps',
    'List available VL sandbox apps. Remote computation is separate from local shell.',
    {},
  ),
  defineTool(
    'vrd_sandbox_describe_app',
    'Read current application manifest, supported fields, version and pricing.',
    { appId: id },
    ['appId'],
  ),
  defineTool(
    'vrd_sandbox_prepare_inputs',
    'Prepare one explicitly selected local file or accessible VL asset. Local uploads require user approval. Use a path inside the current local project. Returns a preparation ID.',
    {
      source: oneOf('local', 'asset'),
      path: { type: 'string' },
      assetId: { type: 'integer' },
      scope: oneOf('library', 'knowledge', 'database'),
    },
    ['source'],
  ),
  defineTool(
    'vrd_sandbox_submit_job',
    'Submit a remote job using the selected VL project. Query manifest first. Both values and prepared use manifest field key, never file_input_key. prepared maps each field key to a preparationId returned by prepare_inputs. Returns quickly with job ID. Never repeat an uncertain submission.',
    { appId: id, version: id, values: textsByKey, prepared: textsByKey },
    ['appId', 'version', 'values', 'prepared'],
  ),
  defineTool(
    'vrd_sandbox_get_job',
    'Get a job linked to this local project; authoritative status, no invented progress.',
    { jobId: id },
    ['jobId'],
  ),
  defineTool(
    'vrd_sandbox_cancel_job',
    'Cancel a linked remote job only at explicit user request; requires approval.',
    { jobId: id },
    ['jobId'],
  ),
  defineTool('vrd_sandbox_list_artifacts', 'List available artifacts for a linked job.', { jobId: id }, ['jobId']),
  defineTool(
    'vrd_sandbox_download_artifact',
    'Download a linked artifact into the local project, without overwriting files. Optional project-relative target directory.',
    { jobId: id, artifactId: id, directory: { type: 'string' } },
    ['jobId', 'artifactId'],
  ),
]
