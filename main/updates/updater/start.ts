/*
 * Creates the updater with its stored channel and connects it to the shared state, the shutdown
 * list and the handlers for checking, choosing a channel and installing. The enterprise edition
 * and development instances get an idle message at once. Development instances also answer a check
 * with the unchanged state and refuse the other two requests.
 */
import { join } from 'node:path'
import {
  developmentProfile,
  isEnterpriseEdition,
  isPackaged,
  qaBuildConfig,
  type ServiceEnvironment,
  trustedUpdateKeys,
  updateHost,
} from '../../../common/build.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { BuildInfo, DesktopCore } from '../../core/index.ts'
import { type InstallDependencies, installUpdate } from '../install/install-update.ts'
import { readUpdateChannelPreference, writeUpdateChannelPreference } from './channel-preference.ts'
import { Updater } from './updater.ts'

interface StartDependencies
  extends Pick<DesktopCore, 'paths' | 'clock' | 'registerHandler'>,
    Omit<InstallDependencies, 'updater' | 'isPackaged'> {
  buildInfo: BuildInfo
  service: ServiceEnvironment
}

/**
 * Either a development profile or a QA configuration is enough. The scheduler reads this too, so
 * automatic checks and the handlers agree.
 */
export const isDevelopmentInstance = developmentProfile !== null || qaBuildConfig !== null

export async function startUpdater(dependencies: StartDependencies) {
  const { shell, paths, clock, state, shutdown, registerHandler, buildInfo, service } = dependencies
  const preferenceFile = join(paths.userData, 'update-channel.json')
  const updater = new Updater({
    runningVersion: buildInfo.version,
    platform: shell.app.platform,
    arch: process.arch,
    updateHost: updateHost ?? service.origin,
    keys: trustedUpdateKeys,
    downloadFolder: join(paths.userData, 'update-downloads'),
    preference: await readUpdateChannelPreference(preferenceFile, buildInfo.version),
    clock,
  })
  if (isEnterpriseEdition) updater.showIdle('企业版由分发者提供安装包，请手动安装新版。')
  else if (isDevelopmentInstance) updater.showIdle('开发实例不检查、下载或安装正式更新。')
  // The listener below hears later changes only, so the initial state, with an idle message set
  // just above, has to be copied by hand.
  state.update = updater.state
  updater.events.on('change', update => {
    state.update = update
  })
  shutdown.add('timers-and-updater', () => updater.close())

  registerHandler('vrd:check-updates', () => (isDevelopmentInstance ? updater.state : updater.check()))
  registerHandler('vrd:select-update-channel', choice => {
    refuseInDevelopment('开发实例不允许切换正式更新通道。')
    // The updater gets the write as a callback and so decides whether and when to store the
    // choice. Storing the running version with it is what keeps the switch pending until another
    // version starts.
    return updater.selectChannel(choice, channel =>
      writeUpdateChannelPreference(preferenceFile, channel, buildInfo.version),
    )
  })
  registerHandler('vrd:install-update', () => {
    refuseInDevelopment('开发实例不允许安装正式更新。')
    // The dependencies are passed on whole, with the updater created here added to them.
    return installUpdate({ ...dependencies, updater, isPackaged })
  })
  return { updater }
}

/**
 * Throws before the updater is touched, so a refused request leaves state and preference file as
 * they were.
 */
function refuseInDevelopment(message: string): void {
  if (isDevelopmentInstance) throw new DesktopError('DEV_UPDATE_DISABLED', message)
}
