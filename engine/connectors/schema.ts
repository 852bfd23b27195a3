/**
 * The input of a server's tool as models' interfaces take it: all in one piece, and without what some of them refuse. One
 * word of it that isn't as it has to be, and nothing of the whole request would be answered.
 */
import { isRecord } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { wholeLetters } from './results.ts'

type Schema = Record<string, unknown>

const type = z.enum(['string', 'number', 'integer', 'boolean', 'object', 'array', 'null'])
const unique = <Part>(all: readonly Part[]) => [...new Set(all)]

const kept = {
  type: z.union([type, z.array(type).min(1).transform(unique)]),
  description: z.string().transform(wholeLetters),
  required: z.array(z.string()).transform(unique),
  enum: z.array(z.unknown()).min(1).transform(unique),
  format: z.string(),
}
const isPropertyName = (name: string) => /^[\w.-]{1,64}$/.test(name)

const deepest = 12
/** Those that lead to themselves in several places would grow with each step. */
const mostParts = 2000

export function schemaForModel(schema: Schema): Schema {
  const known = [schema.$defs, schema.definitions].filter(isRecord)
  const simple = simplify(schema, { find: (name) => known.map((one) => one[name]).find(isRecord), parts: 0 }, [])
  // Whatever else it may be, the arguments of a call are a record.
  return { ...simple, type: 'object', properties: simple.properties ?? {}, anyOf: undefined }
}

interface Whole {
  find(name: string): Schema | undefined
  /** So many were read. */
  parts: number
}

/** `around` are the ones in which this one stands. */
function simplify(schema: unknown, whole: Whole, around: readonly Schema[]): Schema {
  if (!isRecord(schema) || around.includes(schema) || around.length > deepest || ++whole.parts > mostParts) return {}
  const next = (inner: unknown) => simplify(inner, whole, [...around, schema])
  const reference = typeof schema.$ref === 'string' ? /^#\/(?:\$defs|definitions)\/(.+)$/.exec(schema.$ref)?.[1] : null
  if (reference) return { ...next(whole.find(reference)), ...only(schema, ['description']) }

  const simple = only(schema)
  if (schema.const !== undefined) simple.enum = [schema.const]
  if (isRecord(schema.properties)) {
    const named = Object.entries(schema.properties).filter(([name]) => isPropertyName(name))
    simple.properties = Object.fromEntries(named.map(([name, one]) => [name, next(one)]))
  }
  if (schema.items !== undefined) simple.items = next(Array.isArray(schema.items) ? schema.items[0] : schema.items)
  else if (simple.type === 'array') simple.items = {}
  const ways = [schema.anyOf, schema.oneOf].find((all) => Array.isArray(all) && all.length > 0)
  if (Array.isArray(ways)) simple.anyOf = ways.map(next)
  return withoutUnknown((Array.isArray(schema.allOf) ? schema.allOf.map(next) : []).reduce(join, simple))
}

const only = (schema: Schema, names = Object.keys(kept) as (keyof typeof kept)[]): Schema =>
  Object.fromEntries(
    names.flatMap((name) => {
      if (schema[name] === undefined) return []
      const { success, data } = kept[name].safeParse(schema[name])
      return success ? [[name, data]] : []
    }),
  )

/** What has to be given must be there to be given. */
function withoutUnknown({ required, ...simple }: Schema): Schema {
  const { properties } = simple
  if (!Array.isArray(required) || !isRecord(properties))
    return { ...simple, ...(required !== undefined && { required }) }
  const there = required.filter((name) => Object.hasOwn(properties, name))
  return there.length ? { ...simple, required: there } : simple
}

/** Both hold. */
function join(one: Schema, other: Schema): Schema {
  const required = [one.required, other.required].filter(Array.isArray).flat()
  const properties = { ...(one.properties as Schema), ...(other.properties as Schema) }
  return {
    ...{ ...other, ...one },
    ...(required.length > 0 && { required: [...new Set(required)] }),
    ...(Object.keys(properties).length > 0 && { properties }),
  }
}
