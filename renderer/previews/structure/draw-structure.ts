// Only this file names the viewer's package. It is large, so nothing imports this file but by `import()`.

import { PluginConfig } from 'molstar/lib/mol-plugin/config.js'
import { PluginUIContext } from 'molstar/lib/mol-plugin-ui/context.js'
import { Plugin } from 'molstar/lib/mol-plugin-ui/plugin.js'
import { DefaultPluginUISpec, type PluginUISpec } from 'molstar/lib/mol-plugin-ui/spec.js'
import { Color } from 'molstar/lib/mol-util/color/index.js'
import { createElement } from 'react'
import { createRoot } from 'react-dom/client'
import type { StructureFormat } from './structure-format.ts'
import 'molstar/build/viewer/molstar.css'

export interface StructureFile {
  name: string
  text: string
  format: StructureFormat
}

const { General, Viewport } = PluginConfig
const hiddenButtons = [
  Viewport.ShowExpand,
  Viewport.ShowControls,
  Viewport.ShowSettings,
  Viewport.ShowSelectionMode,
  Viewport.ShowScreenshotControls,
  Viewport.ShowReset,
  Viewport.ShowToggleFullscreen,
  Viewport.ShowIllumination,
]

// The viewer asks for headsets as it starts, and doesn't catch the refusal of the window's permissions policy.
Reflect.deleteProperty(Navigator.prototype, 'xr')

function viewerSpec(): PluginUISpec {
  return {
    ...DefaultPluginUISpec(),
    layout: { initial: { isExpanded: false, showControls: false } },
    components: { remoteState: 'none' },
    canvas3d: { renderer: { backgroundColor: Color(0xffffff) } },
    config: [
      [General.AllowMajorPerformanceCaveat, true],
      [Viewport.ShowXR, 'never'],
      ...hiddenButtons.map((button): [typeof button, boolean] => [button, false]),
    ],
  }
}

/** The viewer stands in `box`, and holds its share of the graphics card, until `signal` is aborted. */
export async function drawStructure(box: HTMLElement, file: StructureFile, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted()
  const element = box.appendChild(document.createElement('div'))
  const root = createRoot(element)
  const viewer = new PluginUIContext(viewerSpec())
  signal.addEventListener('abort', () => {
    element.remove()
    // The abort may come from a view's clean-up, and React can't end one root while it draws another.
    queueMicrotask(() => {
      root.unmount()
      viewer.dispose()
    })
  })

  await viewer.init()
  signal.throwIfAborted()
  root.render(createElement(Plugin, { plugin: viewer }))
  await viewer.canvas3dInitialized
  const data = await viewer.builders.data.rawData({ data: file.text, label: file.name })
  const trajectory = await viewer.builders.structure.parseTrajectory(data, file.format)
  signal.throwIfAborted()
  const drawn = await viewer.builders.structure.hierarchy.applyPreset(trajectory, 'default')
  if (!drawn?.structure?.data?.elementCount) throw new Error('The file holds no atoms')
}
