import { installWhatIsMissing } from './install.mjs'

/** Brings a fresh clone to where it can run. On a prepared one this only compares digests. */
export async function prepare({ targets, virtualDesktop } = {}) {
  await installWhatIsMissing({ virtualDesktop })
  // The build needs the packages, so it can't be imported before they are there.
  const { buildWhatChanged } = await import('../build/targets.mjs')
  await buildWhatChanged(targets)
}
