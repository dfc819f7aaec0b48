/*
 * Builds the parts of one connection around a shared context and hands them to each other through
 * their constructors. Model choice and route come first, then the reader and router of runtime
 * messages, then the connector, on which the thread and turn parts depend. Each part is created
 * once, so those that receive the same one work on the same instance.
 */
import type { ConnectionContext } from './context.ts'
import { ItemProjection } from './item-projection.ts'
import { NotificationReader } from './notifications/notification-reader.ts'
import { readingHostOf } from './reading-host.ts'
import { ModelChoice } from './runtime/model-choice.ts'
import { ModelRoute } from './runtime/model-route.ts'
import { ModelSwitch } from './runtime/model-switch.ts'
import { RuntimeConnector } from './runtime/runtime-connector.ts'
import { RuntimeRouter } from './runtime/runtime-router.ts'
import { MessageReceipts } from './threads/message-receipts.ts'
import { ThreadHistory } from './threads/thread-history.ts'
import { ThreadOpener } from './threads/thread-opener.ts'
import { ThreadPicker } from './threads/thread-picker.ts'
import { ThreadSetup } from './threads/thread-setup.ts'
import { toolHostOf } from './tool-host.ts'
import { TurnStarter } from './turns/turn-starter.ts'
import { TurnStopper } from './turns/turn-stopper.ts'
import { WorkspaceAccess } from './workspace-access.ts'

/**
 * Derived from the returned object, so adding a part there extends the type without a second
 * declaration.
 */
export type ConnectionParts = ReturnType<typeof assembleConnection>

/** From the bottom up: each part knows only those before it. */
export function assembleConnection(context: ConnectionContext) {
  const workspace = new WorkspaceAccess(context)
  const projection = new ItemProjection(context)
  const toolHost = toolHostOf(context, projection)
  // One instance serves the route, the connector, the model switch and the starter; a second one
  // would let them disagree about the model.
  const choice = new ModelChoice(context)
  const route = new ModelRoute(context, choice)
  const reader = new NotificationReader({ context, projection, route, toolHost })
  const router = new RuntimeRouter({ context, toolHost, reader })
  const connector = new RuntimeConnector({ context, choice, route, router })
  const readingHost = readingHostOf(context, projection, connector)
  // Shared by the opener and the starter but left out of the result, so callers of this function
  // can't reach it directly.
  const setup = new ThreadSetup(context, connector)
  const history = new ThreadHistory({ context, connector, projection })
  // Takes the `turns` that belong to the reader, so opening a thread and reading notifications
  // work with the same object.
  const opener = new ThreadOpener({ context, connector, router, turns: reader.turns, setup, history })
  const picker = new ThreadPicker({ context, connector, history })
  const receipts = new MessageReceipts({ context, connector, opener })
  const stopper = new TurnStopper({ context, connector, route, pictures: projection.pictures })
  const modelSwitch = new ModelSwitch({ context, choice, route, connector, stopper })
  const starter = new TurnStarter({ context, workspace, choice, modelSwitch, connector, setup })
  return {
    workspace,
    projection,
    toolHost,
    readingHost,
    choice,
    route,
    reader,
    router,
    connector,
    history,
    opener,
    picker,
    receipts,
    stopper,
    modelSwitch,
    starter,
  }
}
