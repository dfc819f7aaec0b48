/*
 * Gathers the build's constants into one variant, and derives the application's name and window
 * title from it. The name also reaches the disk: `locateAppPaths` joins it to the data folder, so
 * changing it moves the user's data.
 */
import {
  buildEdition,
  developmentProfile,
  type Edition,
  isPackaged,
  qaBuildConfig,
  testBuildConfig,
} from '../../common/build.ts'

export interface AppVariant {
  edition: Edition
  packaged: boolean
  qa: boolean
  test: boolean
  /** The name of the development profile. */
  development: string | undefined
}

export const builtVariant: AppVariant = {
  edition: buildEdition,
  packaged: isPackaged,
  qa: qaBuildConfig !== null,
  test: testBuildConfig !== null,
  development: developmentProfile?.profile,
}

/**
 * The order matters: a build that is both test and QA is named as a test.
 */
export function appDisplayName({ edition, qa, test }: AppVariant): string {
  if (test) return 'Virelo Desktop Test'
  if (qa) return 'Virelo Desktop QA'
  return edition === 'enterprise' ? 'Virelo Desktop Enterprise' : 'Virelo Desktop'
}

export function windowTitle(variant: AppVariant): string {
  if (variant.development === undefined) return appDisplayName(variant)
  return `${variant.edition === 'enterprise' ? 'Virelo Enterprise' : 'Virelo'} Dev · ${variant.development}`
}
