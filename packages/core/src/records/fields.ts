/** What many records are made of. Lengths count characters. */
import { z } from '#core/schema.ts'

export const text = (least: number, most: number) => z.string().min(least).max(most)

/** A whole number from `least` to `most`. */
export const count = (least: number, most: number) => z.int().min(least).max(most)

export const Uuid = z.uuid()

/** An id that may stand in a path as it is. */
export const SafeId = z.string().regex(/^(?!\.{1,2}$)[A-Za-z0-9_.:@-]{1,256}$/)

export const Sha256 = z.string().regex(/^[0-9a-f]{64}$/)

/** A folder as the host gave it to the page. */
export const FolderPath = text(1, 32_768)

/** A path that a person or page names. Whether there is such a thing, and whether it may be used, is seen later. */
export const NamedPath = text(1, 4096)

/** Absolute on some system; the service that uses it asks the system it runs on. */
export const AbsolutePath = NamedPath.regex(/^(?:\/|\\\\|[A-Za-z]:[\\/])[^\0]*$/)

export const PersonId = text(1, 256)

/** The same for every try of one change, so that it happens once. */
export const OperationKey = text(8, 128)

/** Anything that JSON can say. What crosses the bridge travels as JSON, so all that is asked is that it is there. */
export const Json = z.unknown()
