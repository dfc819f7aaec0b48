export { ImageLightbox, type LightboxImage } from './image/image-lightbox.tsx'
export { ImageFailure, useImageMenu } from './image/image-menu.tsx'
export { imageVersionLabel } from './image/image-version.ts'
export { ImageZoomViewer } from './image/image-zoom-viewer.tsx'
