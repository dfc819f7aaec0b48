/*
 * Connects the two image channels to their handlers. Requests are passed on as they come, because
 * each handler parses its own.
 */
import type { RegisterHandler } from '../core/index.ts'
import { copyImageAtPoint, type ImageMenuDependencies, showImageMenu } from './image-menu.ts'

export function registerImageChannels(
  dependencies: ImageMenuDependencies & { registerHandler: RegisterHandler },
): void {
  const { registerHandler } = dependencies
  registerHandler('vrd:image-menu', request => showImageMenu(dependencies, request))
  registerHandler('vrd:copy-image-at', request => copyImageAtPoint(dependencies, request))
}
