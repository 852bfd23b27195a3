import type { Loose, Primitive, PrimitiveDefinition, SlotTable } from '#renderer/kit/core/types.ts'
import { Instance } from './instance.ts'
import { isInsideAnother, onStart, startsByItself } from './lifecycle.ts'

/** Declares a component: see the head of `types.ts`. */
export function definePrimitive<O extends object, S extends object, A extends object, T extends SlotTable>(
  definition: PrimitiveDefinition<O, S, A, T>,
): Primitive<O, S, A, T> {
  const slots = definition.slots((slot) => slot)

  function make(options: Record<string, Loose> = {}) {
    const instance = new Instance(definition, slots, options)
    if (isInsideAnother()) onStart(instance.startWith())
    else if (startsByItself()) instance.start()
    return instance
  }

  Object.defineProperty(make, 'name', { value: definition.name })
  return Object.assign(make, { options: { ...definition.options, debug: 'boolean' }, slots }) as never
}

/** For components that tell the developer about a wrong use. Nobody listens in this application. */
export function devWarning(_text: string, _details?: unknown): void {}
