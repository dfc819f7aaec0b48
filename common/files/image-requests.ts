/** In the coordinates of the window's page. */
export interface ImagePoint {
  x: number
  y: number
}

export interface ImageMenuRequest extends ImagePoint {
  dataURL: string
  name: string
}
