/*
 * Builds the one frozen object through which the page sends requests to the main process and
 * listens to its pushes. Methods that only pass a payload or a listener on are generated from the
 * channel tables. Those that need file paths, several requests or an answer to a push are written
 * out in `composeMethods`, and the two that keep state between calls come from their own
 * factories. All of them share the same link.
 */
import {
  type AskOf,
  type ComposedMethods,
  type DesktopApi,
  gatedRequests,
  type PushChannel,
  type PushValues,
  pushes,
  type ReplyOf,
  type RequestChannel,
  type Sends,
  ungatedRequests,
} from '../common/bridge/index.ts'
import type { PageLink } from '../lib/pure/wire/page-link.ts'
import { createTaskStatus } from './task-status.ts'
import { createWorkbench } from './workbench.ts'

/**
 * The most paths that one `append` request carries.
 */
const dropSliceLength = 200

export function createDesktop(link: PageLink): DesktopApi {
  const methods: Record<string, unknown> = {}
  for (const [channel, { method, hasPayload }] of Object.entries({ ...gatedRequests, ...ungatedRequests })) {
    // Only the first argument is passed on, and none at all without a payload, so such a method
    // can serve directly as a click handler without its event reaching the link.
    methods[method] = hasPayload ? (payload: unknown) => link.invoke(channel, payload) : () => link.invoke(channel)
  }
  for (const [channel, { method }] of Object.entries(pushes)) {
    if (method) methods[method] = (listener: (...values: unknown[]) => void) => link.on(channel, listener)
  }
  const whole = { workbench: createWorkbench(link), ...createTaskStatus(link) }
  // Later spreads win: a composed method replaces a generated one of the same name.
  return Object.freeze({ ...methods, ...whole, ...composeMethods(link) }) as DesktopApi
}

function composeMethods(link: PageLink): ComposedMethods {
  const invoke = <C extends RequestChannel, const Kind = never>(channel: C, payload: AskOf<C> & { kind?: Kind }) =>
    link.invoke(channel, payload) as ReplyOf<C, Kind>
  const send = <C extends keyof Sends>(channel: C, ...values: Sends[C]) => link.send(channel, ...values)
  const on = <C extends PushChannel>(channel: C, listener: (...values: PushValues<C>) => void) =>
    link.on(channel, listener as (...values: unknown[]) => void)

  return {
    workbenchPlanOptions: projectId => invoke('vrd:workbench-plan-options', { projectId }),
    cloudPreview: nodeId => invoke('vrd:cloud-preview', { nodeId }),
    startExternalFileDrag: ticket => send('vrd:file-drag-start', ticket),
    releaseExternalFileDrag: ticket => send('vrd:file-drag-release', ticket),

    async resolveProjectFileDrop(files, projectId) {
      // The spread copies the files before the first wait, while the drop event still holds them.
      return invoke('vrd:file-drag-drop', { paths: await link.pathsOf([...files]), projectId })
    },

    async cloudUploadDrop(dropped, parentId) {
      // A `FileList` is emptied when its drop event ends.
      const files = [...dropped]
      // `begin` must come first, since its id ties the later requests together. Any refusal is
      // returned as it is and ends the sequence. An empty drop still sends `begin` and `finish`.
      const begun = await invoke('vrd:cloud-drop', { kind: 'begin', parentId })
      if (!begun.ok) return begun
      const { id } = begun.value
      for (let start = 0; start < files.length; start += dropSliceLength) {
        const paths = await link.pathsOf(files.slice(start, start + dropSliceLength))
        const appended = await invoke('vrd:cloud-drop', { kind: 'append', id, paths })
        if (!appended.ok) return appended
      }
      return invoke('vrd:cloud-drop', { kind: 'finish', id })
    },

    onCloseRequested: mayClose =>
      on('vrd:confirm-close', async replyId => {
        // The async wrapper turns a synchronous throw into a rejection, so one `catch` covers both
        // and the main process hears `false`.
        const ask = async () => mayClose()
        send('vrd:close-response', replyId, await ask().catch(() => false))
      }),

    onTaskNavigationPrepare: saveDrafts =>
      on('vrd:task-navigation-prepare', async ({ id, taskId }) => {
        // Wrapped for the same reason as the question before closing: a throw and a rejection both
        // end in the report with `error`.
        const save = async () => saveDrafts(taskId)
        const report = await save().then(
          () => ({ id }),
          () => ({ id, error: 'DRAFT_SAVE_FAILED' }),
        )
        await link.invoke('vrd:task-navigation-ready', report)
      }),
  }
}
