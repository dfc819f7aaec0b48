/*
 * Declares the tool with which the model registers its final files, and the instructions that tell
 * it when and how to use it. The limit is exported because the validator applies the same number
 * to the actual call.
 */
import { defineTool } from '../tool-definition.ts'

/**
 * The text of `argumentsFailure` spells this number out, so a change here has to be made there
 * too.
 */
export const maxDeliverables = 50

export const deliverablesToolDefinition = defineTool(
  'report_deliverables',
  'Register the final deliverable files for this turn as clickable filenames after the response ends. Include only completed outputs intended for the user. Each successful call replaces the previous list for this turn. Pass an empty list to clear it.',
  {
    paths: {
      type: 'array',
      maxItems: maxDeliverables,
      items: { type: 'string', minLength: 1 },
      description: 'Local file paths. Relative paths resolve against the current task working directory.',
    },
  },
  ['paths'],
)

/**
 * The entries are joined with spaces into one paragraph, so each must be a complete sentence that
 * reads well without a line break.
 */
export const deliverablesInstructions = [
  'When a turn produces files for the user, call report_deliverables after completing and checking them and before your final response.',
  'Register only completed outputs that are meant for the user. A reply without files needs no call, not even an empty list.',
  'Each successful call replaces the whole list of the turn. `paths: []` clears it; clear a list silently.',
  'If the call fails, repair the paths according to the specific errors and resubmit the entire list.',
  'A root agent does not repeat links to the registered files in its prose.',
  'A child agent still reports full paths, scope, conclusions, checks and open issues to its parent: registering a file does not prove that the parent has reviewed its content.',
].join(' ')
