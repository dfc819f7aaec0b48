import { mkdir, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import type { NativeWindow, OperatingSystem } from '../operating-system.ts'
import { runOpener } from '../run-opener.ts'
import { X11Windows } from './x11-windows.ts'

const MENU_TOOLS = ['xdg-desktop-menu', 'xdg-icon-resource']

export class Linux implements OperatingSystem {
  readonly appDataFolder: string
  readonly chromiumPlaces = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
  readonly titleBarSpace = { left: 0, right: 100, height: 28 }
  readonly hasBadge = false
  private screen: X11Windows | undefined

  constructor(private readonly env: NodeJS.ProcessEnv) {
    this.appDataFolder = env.XDG_CONFIG_HOME || join(homedir(), '.config')
  }

  /** An abstract socket has no file, so it can't be left behind. */
  lockAddress(name: string): string {
    return `\0${name}`
  }

  open(target: string): Promise<void> {
    return runOpener('xdg-open', [target], this.env)
  }

  async showInFolder(path: string): Promise<void> {
    await this.open(dirname(path))
  }

  async prepareChromium(profileFolder: string) {
    // With the real tools, installing the application adds a menu entry that starts Chromium without this process.
    const idleTools = join(profileFolder, 'idle-tools')
    await mkdir(idleTools, { recursive: true })
    await Promise.all(MENU_TOOLS.map(tool => writeFile(join(idleTools, tool), '#!/bin/sh\n', { mode: 0o700 })))
    return {
      // Under Wayland nobody can hide another program's window, so X11 is preferred there too.
      flags: this.env.DISPLAY ? ['--ozone-platform=x11'] : [],
      env: { PATH: idleTools + delimiter + (this.env.PATH ?? '') },
    }
  }

  claimNewWindow(chromiumPid: number): Promise<NativeWindow | undefined> {
    this.screen ??= new X11Windows(this.env)
    return this.screen.claimNew(chromiumPid)
  }

  close(): void {
    this.screen?.close()
  }
}
