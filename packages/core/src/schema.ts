/**
 * The validator that all records are written with. Take `z` from here, not from the package: pages forbid code made
 * from text, and the validator decides when a schema is made whether to write some, so it must be told before the first.
 */
import { config, type ZodType } from 'zod'

config({ jitless: true })

export * as z from 'zod'

/**
 * A schema that is made when it is first used. A window knows hundreds, each of a kilobyte and more, and reads by most of
 * them nothing all day.
 */
export function late<Schema extends ZodType>(make: () => Schema): Schema {
  let made: Schema | undefined
  const schema = () => (made ??= make())
  return new Proxy({} as Schema, {
    get: (_, name) => Reflect.get(schema(), name),
    has: (_, name) => Reflect.has(schema(), name),
  })
}
