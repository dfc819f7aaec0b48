import type { Point } from '../layout/size.ts'

export const lineHeight = 14

/** Up to this length the bases are written around the circle, and what lies outside them moves out. */
export const mostWrittenBases = 250

export interface Arc {
  innerRadius: number
  outerRadius: number
  /** In bases. A negative one runs counter-clockwise. */
  length: number
  offset?: number
  /** 1 puts an arrow head at the end, -1 at the start. */
  arrow?: number
}

/** The circular map's geometry. Every shape is drawn as if it began at the top, and then turned to its place. */
export class Circle {
  constructor(
    readonly center: Point,
    readonly radius: number,
    readonly seqLength: number,
    readonly centralIndex: number,
  ) {}

  get showsBases(): boolean {
    return this.seqLength <= mostWrittenBases
  }

  /** With `turn` the point follows the map's rotation by itself, for what must stay upright. */
  findCoor(position: number, radius: number, turn = false): Point {
    const angle = ((position - (turn ? this.centralIndex : 0)) / this.seqLength - 0.25) * 2 * Math.PI
    return { x: this.center.x + radius * Math.cos(angle), y: this.center.y + radius * Math.sin(angle) }
  }

  getRotation(position: number): string {
    const degrees = ((position - this.centralIndex) / this.seqLength) * 360 || 0
    return `rotate(${degrees}, ${this.center.x}, ${this.center.y})`
  }

  radialLine(position: number, fromRadius: number, toRadius: number): string {
    return `M ${this.at(position, fromRadius)} L ${this.at(position, toRadius)}`
  }

  /** A ring sector's outline: back along the inner radius, then forward along the outer one. */
  genArc({ innerRadius, outerRadius, length, offset = 0, arrow = 0 }: Arc): string {
    const arrowLength = Math.min((this.seqLength * lineHeight) / (8 * this.radius), length)
    const from = offset + (arrow === -1 ? arrowLength : 0)
    const to = offset + length - (arrow === 1 ? arrowLength : 0)
    // Judged without the arrow head: the wrong flag would put the arc on another circle.
    const large = Number(Math.abs(to - from) > this.seqLength / 2)
    const arc = (radius: number, clockwise: boolean, position: number) =>
      `A ${radius} ${radius} 0 ${large} ${Number(clockwise)} ${this.at(position, radius)}`
    const tip = (position: number) => `L ${this.at(position, (innerRadius + outerRadius) / 2)}`

    const steps = [
      `M ${this.at(to, innerRadius)}`,
      arc(innerRadius, length < 0, from),
      arrow === -1 && tip(offset),
      `L ${this.at(from, outerRadius)}`,
      arc(outerRadius, length >= 0, to),
      arrow === 1 && tip(offset + length),
      'Z',
    ]
    return steps.filter(Boolean).join(' ')
  }

  private at(position: number, radius: number): string {
    const { x, y } = this.findCoor(position, radius)
    return `${x} ${y}`
  }
}
