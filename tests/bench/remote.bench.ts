import type { Figure } from './figure.ts'
import { phoneFigures } from './remote/phone.ts'

export default async function* bench(): AsyncIterable<Figure> {
  yield* phoneFigures()
}
