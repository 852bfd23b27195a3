/** The input of a server's tool as models' interfaces take it: all in one piece, and without what some of them refuse. */
import { isRecord } from '#core/records/open.ts'

type Schema = Record<string, unknown>

const kept = ['type', 'description', 'required', 'enum', 'format']
const deepest = 12

export function schemaForModel(schema: Schema): Schema {
  const known = [schema.$defs, schema.definitions].filter(isRecord)
  const simple = simplify(schema, (name) => known.map((one) => one[name]).find(isRecord), 0)
  // Whatever else it may be, the arguments of a call are a record.
  return { ...simple, type: 'object', properties: simple.properties ?? {}, anyOf: undefined }
}

function simplify(schema: unknown, find: (name: string) => Schema | undefined, depth: number): Schema {
  if (!isRecord(schema) || depth > deepest) return {}
  const next = (inner: unknown) => simplify(inner, find, depth + 1)
  const reference = typeof schema.$ref === 'string' ? /^#\/(?:\$defs|definitions)\/(.+)$/.exec(schema.$ref)?.[1] : null
  if (reference) return { ...next(find(reference)), ...only(schema, ['description']) }

  const simple = only(schema, kept)
  if (schema.const !== undefined) simple.enum = [schema.const]
  if (isRecord(schema.properties)) {
    simple.properties = Object.fromEntries(Object.entries(schema.properties).map(([name, one]) => [name, next(one)]))
  }
  if (schema.items !== undefined) simple.items = next(Array.isArray(schema.items) ? schema.items[0] : schema.items)
  else if (simple.type === 'array') simple.items = {}
  const ways = [schema.anyOf, schema.oneOf].find(Array.isArray)
  if (ways) simple.anyOf = ways.map(next)
  return (Array.isArray(schema.allOf) ? schema.allOf.map(next) : []).reduce(join, simple)
}

const only = (schema: Schema, names: readonly string[]): Schema =>
  Object.fromEntries(names.flatMap((name) => (schema[name] === undefined ? [] : [[name, schema[name]]])))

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
