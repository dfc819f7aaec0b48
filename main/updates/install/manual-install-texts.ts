/**
 * Holds the sentences for a manual installation: the archive's on Linux, and the disk image's on
 * every other platform.
 */
const diskImage = {
  refusal: '当前位置不支持自动替换，请通过 DMG 手动安装。',
  instructions: '请打开已验签的 DMG，将 Virelo Desktop 拖到可写的应用目录，再退出旧版并启动新版。',
  opened: '安装包已打开，请退出应用后拖拽替换。',
}

const archive = {
  refusal: '当前位置不支持自动替换，请通过压缩包手动安装。',
  instructions: '请打开已验签的压缩包，将 Virelo Desktop 解压到可写的目录，再退出旧版并启动新版。',
  opened: '安装包已打开，请解压后退出应用，再启动新版。',
}

export const manualInstallTexts = (platform: NodeJS.Platform) => (platform === 'linux' ? archive : diskImage)
