/*
 * Builds a component from a setting, in the same way for the child that installs and for the test
 * that inspects the folder afterwards.
 */
import { BlenderInstaller } from '../../main/components/blender/blender-installer.ts'
import { OfficeComponent } from '../../main/components/office/office-component.ts'
import { ScienceEnvironment } from '../../main/components/science/science-environment.ts'
import type { Trust } from '../../main/components/target.ts'

/**
 * It reaches the child as JSON in an argument, so it must hold plain data only.
 */
export interface Setting {
  name: 'science' | 'office' | 'blender'
  root: string
  trust: Trust
  unpacker: string
}

/** The three components behind one face. `use` throws unless what is installed is whole. */
export function openComponent({ name, root, trust, unpacker }: Setting) {
  if (name === 'office') {
    const component = new OfficeComponent({ root, trust })
    const use = async () => (await component.acquire()).release()
    return { component, install: () => component.ensureReady(), use }
  }
  if (name === 'blender') {
    // The callbacks do nothing, so `use` shows no file on the desktop.
    const component = new BlenderInstaller({ root, trust, async openFile() {}, async revealFile() {} })
    return { component, install: () => component.ensureDownloaded(), use: () => component.open() }
  }
  const component = new ScienceEnvironment({ root, trust, appVersion: '0.1.0', tools: { unpacker, folder: root } })
  async function use() {
    const lease = await component.acquire()
    lease.release()
    await component.close()
    // Checked last, so that the component is closed even when this throws.
    if (!lease.env.PATH) throw new Error('There is no environment')
  }
  return { component, install: () => component.install(), use }
}
