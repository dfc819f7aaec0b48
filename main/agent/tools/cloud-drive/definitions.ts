/*
 * Declares the cloud drive tools that the model can call. Each entry joins a name, a description
 * for the model, the argument schemas and, last, the names of the required arguments. A tool
 * without that last list can be called with no arguments at all.
 */
import { MiB } from '../../../../lib/pure/sizes.ts'
import { defineTool, integer, oneOf, text } from '../tool-definition.ts'

/**
 * Shared by the read and the materialize tool, so a new limit or wording here changes both.
 */
const agentRunId = text(128, 'Opaque run identifier used for the access audit.')
const purpose = oneOf('read', 'reference', 'visualize', 'export')
const versionId = text(128, 'Optional content version identifier.')

/**
 * Only the listing works without a node: it starts at the root when `parent_id` is omitted. A
 * materialize call is bounded in three ways: depth 0 to 8, 1 to 100 files and at most 500 MiB.
 */
export const cloudDriveToolDefinitions = [
  defineTool(
    'vrd_cloud_drive_list',
    'List files or folders in the authenticated VRD cloud drive. Shared folders are included when accessible.',
    {
      parent_id: text(4096, 'Cloud folder node ID. Omit to list the cloud-drive root.'),
      scope: oneOf('owned', 'shared', 'all'),
      kind: oneOf('file', 'folder'),
      query: text(255, 'Optional name search.'),
      cursor: text(128, 'Cursor returned by a previous call.'),
    },
  ),
  defineTool(
    'vrd_cloud_drive_read',
    'Read a bounded text preview of a cloud-drive file. The file is downloaded into the local cache before parsing.',
    { node_id: text(4096, 'Cloud file node ID.'), agent_run_id: agentRunId, purpose, version_id: versionId },
    ['node_id', 'agent_run_id'],
  ),
  defineTool(
    'vrd_cloud_drive_materialize',
    'Materialize a cloud-drive file or a bounded folder subtree into the local cache for reuse by later tools.',
    {
      node_id: text(4096, 'Cloud file or folder node ID.'),
      agent_run_id: agentRunId,
      depth: integer(0, 8),
      file_count: integer(1, 100),
      total_bytes: integer(1, 500 * MiB),
      purpose,
      version_id: versionId,
    },
    ['node_id', 'agent_run_id'],
  ),
]
