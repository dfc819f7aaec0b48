import type {
  WorkbenchKind,
  WorkbenchRequestOf,
  WorkbenchResults,
  WorkbenchViewKind,
} from '../../../common/workbench/index.ts'
import type { SessionContext } from '../session-context.ts'

/** Kinds that only act. The state is saved after each, and the view returned. Only `kind` has been checked. */
export type Commands = {
  [Kind in WorkbenchViewKind]?: (context: SessionContext, request: WorkbenchRequestOf<Kind>) => unknown
}

/** Kinds with a result of their own. What they change, they save themselves. */
export type Queries = {
  [Kind in WorkbenchKind]?: (
    context: SessionContext,
    request: WorkbenchRequestOf<Kind>,
  ) => Promise<WorkbenchResults[Kind]>
}
