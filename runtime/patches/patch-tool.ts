/*
 * Offers the model a tool that takes one patch and carries it out in a fixed order. The patch is
 * planned without touching the disk, shown to the client as an item, put to the user when it
 * reaches beyond the writable area, and only then written. The plan links the steps: its changes
 * serve the display and the closing summary, its files serve the permission check and the writing.
 */
import * as v from 'valibot'
import type { FileChange } from '../../common/runtime/index.ts'
import { KiB } from '../../lib/pure/sizes.ts'
import { refusalOf } from '../sandbox/approval.ts'
import { mayWrite } from '../sandbox/confinement.ts'
import type { Sandbox } from '../sandbox/sandbox.ts'
import { readArguments } from '../tools/arguments.ts'
import type { Tool, ToolContext, ToolOutput, TurnFacts } from '../tools/tool.ts'
import { parsePatch } from './parse-patch.ts'
import { type PatchPlan, planPatch } from './plan-patch.ts'
import { writePlan } from './write-plan.ts'

/** A little more than the client shows, so that it notices the cut and says so. */
const shownDiffLimit = 256 * KiB

/**
 * The model works from this text, so it must stay in step with the parser and the planner. That
 * "Add File" refuses an existing path, for one, is enforced while planning.
 */
const description = `Creates, edits, moves and deletes text files. If any part of the patch does not fit, no file is changed. A patch looks like this:

*** Begin Patch
*** Add File: scripts/qc.R
+counts <- read.csv("counts.csv")
+summary(counts)
*** Update File: scripts/plot.py
*** Move to: scripts/volcano.py
@@ def volcano(table):
     hits = table[table.padj < 0.05]
-    plt.xlabel("FC")
+    plt.xlabel("log2 fold change")
     plt.ylabel("-log10 p")
*** Delete File: scripts/draft.py
*** End Patch

- Paths are relative to the project folder, or absolute. Missing folders are made.
- Every line of a new file begins with "+". Add File never overwrites: to replace a file whole, delete it and add it in one patch.
- In an update, a line begins with " " (kept), "-" (removed) or "+" (added). Give about three kept lines around each change, exactly as they stand in the file.
- Begin each change with "@@", in the order of the file. When its lines occur more than once, put a whole line from above them after the "@@", or write "*** End of File" after a change at the very end. Added lines with neither kept lines nor such a line are appended.
- "*** Move to:" is optional.`

const parameters = {
  type: 'object',
  properties: { patch: { type: 'string', description: 'The whole patch, from "*** Begin Patch" to "*** End Patch".' } },
  required: ['patch'],
  additionalProperties: false,
}

// Either form is taken whichever was offered: a model imitates the earlier calls of its thread.
const inputSchema = v.union([
  v.string(),
  v.pipe(
    v.object({ patch: v.string() }),
    v.transform(({ patch }) => patch),
  ),
])

export function patchTool(sandbox: Sandbox, { model }: TurnFacts): Tool {
  return {
    name: 'apply_patch',
    description: model.takesFreeformPatches
      ? `${description}\n- Send the patch as it is, not wrapped in JSON.`
      : description,
    parameters: model.takesFreeformPatches ? 'text' : parameters,
    run: (input, context) => applyPatch(readArguments(inputSchema, input), sandbox, context),
  }
}

async function applyPatch(patch: string, sandbox: Sandbox, context: ToolContext): Promise<ToolOutput> {
  const confinement = await sandbox.confinementOf(context)
  // Planning knows the confinement too, so a hidden path is refused here, before an item exists or
  // the user is asked.
  const plan = await planPatch(parsePatch(patch), context.thread.cwd, confinement)
  const item = context.startItem('fileChange', { changes: boundedChanges(plan.changes) })

  // Without a confinement the list is empty and nobody is asked. A move plans both its paths, so
  // either end can bring the question.
  const beyond = plan.files.filter(({ path }) => confinement && !mayWrite(confinement, path))
  if (beyond.length > 0) {
    // The list of changes may be cut, so the question itself names every file that it is about.
    const reason = `需要修改可写范围之外的文件：${beyond.map(({ path }) => path).join('、')}`
    const refusal = await refusalOf(context, { itemId: item.id, reason })
    if (refusal) {
      item.complete('declined')
      return { text: refusal }
    }
  }

  // The answer may come long after the turn was stopped. This is the last look at the signal,
  // since writing doesn't receive it.
  context.signal.throwIfAborted()
  await writePlan(plan.files)
  item.complete('completed')
  return { text: summaryOf(plan) }
}

/**
 * The changes share one allowance, counted in string units and spent in order. With diffs of 200
 * and 100 Ki, the second is cut to 56 Ki and a third becomes empty, but each change keeps its
 * place, path and kind.
 */
function boundedChanges(changes: FileChange[]): FileChange[] {
  let room = shownDiffLimit
  return changes.map(change => {
    const diff = change.diff.slice(0, room)
    room -= diff.length
    return { ...change, diff }
  })
}

function summaryOf({ changes }: PatchPlan): string {
  const verbs = { add: 'Added', delete: 'Deleted', update: 'Updated' }
  const lines = changes.map(({ path, kind }) =>
    kind.move_path ? `Moved ${path} to ${kind.move_path}` : `${verbs[kind.type]} ${path}`,
  )
  return ['The patch was applied.', ...lines].join('\n')
}
