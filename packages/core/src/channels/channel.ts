/** What the lines of the channel table are made of. */
import { z } from '#core/schema.ts'

/** A channel reads like a function: whoever hears it gets the values, and an invocation answers something. */
type Signature = (...values: never[]) => unknown

export interface FromPage<Way extends 'invoke' | 'send', Call extends Signature> {
  way: Way
  /** Checks the whole list of values, so that none is missing and none too many. */
  values: z.ZodType<Parameters<Call>>
  /** Never there; it only carries the types. */
  call?: Call
}

/** What the host tells is its own and needs no check. */
export interface ToPage<Call extends Signature> {
  way: 'push'
  call?: Call
}

export const NO_ARGS = z.tuple([])

/** One schema for each value of the signature, in order. */
type Schemas<Values extends unknown[]> = { [At in keyof Values]: z.ZodType<Values[At]> }

const fromPage =
  <Way extends 'invoke' | 'send'>(way: Way) =>
  <Call extends Signature>(...schemas: Schemas<Parameters<Call>>): FromPage<Way, Call> => {
    const values: z.ZodType = schemas.length > 0 ? z.tuple(schemas as never) : NO_ARGS
    return { way, values: values as z.ZodType<Parameters<Call>> }
  }

/** The page asks, the host answers. */
export const invoke = fromPage('invoke')

/** The page tells, nobody answers. */
export const send = fromPage('send')

/** The host tells one page, nobody answers. */
export const push = <Call extends Signature>(): ToPage<Call> => ({ way: 'push' })
