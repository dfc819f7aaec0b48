import type { Method } from './bus.ts'
import type { Variant } from './types.ts'

/** The two methods by which others read an object's properties. */
export function propertyMethods(read: () => Record<string, Variant>): Record<string, Method> {
  return {
    GetAll: () => ['a{sv}', read()],
    Get([, name]) {
      const value = new Map(Object.entries(read())).get(String(name))
      if (!value) throw new Error(`There is no property ${name}`)
      return ['v', value]
    },
  }
}
