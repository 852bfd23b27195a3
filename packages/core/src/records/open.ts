/**
 * What records of Engine and platform are made of. They are open: they keep what isn't named here. A field that may be
 * missing comes as null, or not at all. One wrong field fails its record, unless it says what stands in for it.
 */
import { late, z } from '#core/schema.ts'

/**
 * A record that keeps its unnamed fields. The type shows the named ones alone, so that a misspelt one is an error. Its
 * fields are made when the first such record is read.
 */
export const record = <Shape extends z.core.$ZodLooseShape>(fields: () => Shape) =>
  late(() => z.looseObject(fields()) as unknown as z.ZodObject<Shape, z.core.$strip>)

/** What is wrong counts as null. */
export const orNull = <Schema extends z.ZodType>(schema: Schema) => schema.nullish().catch(null)

/** What is wrong counts as missing. */
export const orAbsent = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)

/** What is wrong or missing counts as `instead`. */
export const orElse = <Schema extends z.ZodType>(schema: Schema, instead: z.output<Schema>) =>
  schema.default(instead as never).catch(instead as never)

/** A list that leaves out what is wrong in it. */
export const lenient = <Schema extends z.ZodType>(schema: Schema) =>
  z.array(z.unknown() as z.ZodType<unknown, z.input<Schema>>).transform((all) =>
    all.flatMap((one) => {
      const read = schema.safeParse(one)
      return read.success ? [read.data] : []
    }),
  )

/** A list that comes bare, or in a record under its name. */
export const listUnder = <Name extends string, One extends z.ZodType>(name: Name, one: One) =>
  late(() =>
    z.preprocess(
      (body: z.input<One>[] | { [Key in Name]: z.input<One>[] }) => (isRecord(body) ? body[name] : body),
      z.array(one),
    ),
  )

export const words = z.string()
export const someWords = z.string().min(1)
export const wordsOrNone = z.string().nullish()
export const wordsOrNull = orNull(words)
export const wordsOrEmpty = orElse(words, '')
export const flagOrNone = z.boolean().nullish()
export const flagOrNull = orNull(z.boolean())
export const flagOrFalse = orElse(z.boolean(), false)
export const flagOrTrue = orElse(z.boolean(), true)
/** One wrong word makes it empty. */
export const listOfWords = orElse(z.array(words), [])
export const count = z.int().min(0)
export const countOrNone = count.nullish()
export const amount = z.number().min(0)
export const anything = z.unknown().optional()

/** Milliseconds since the epoch, up to the last moment that a date can be. */
export const moment = count.max(8_640_000_000_000_000)

/** A person as others see them: who wrote, decided, asked or stopped. */
export const PersonRef = record(() => ({ id: someWords, name: someWords }))
export type PersonRef = z.infer<typeof PersonRef>

/** The record, or null when the value isn't one. */
export function read<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> | null {
  const result = schema.safeParse(value)
  return result.success ? result.data : null
}

/** What a text says, undefined when it is no JSON. No text says null. */
export function parseJson(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null')
  } catch {
    return undefined
  }
}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
