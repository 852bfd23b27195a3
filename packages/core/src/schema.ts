/**
 * The validator that all records are written with. Take `z` from here, not from the package: pages forbid code made
 * from text, and the validator decides when a schema is made whether to write some, so it must be told before the first.
 */
import { config } from 'zod'

config({ jitless: true })

export * as z from 'zod'
