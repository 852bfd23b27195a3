import type { z } from '#core/schema.ts'
import { readOwnFile, writePrivateFile } from '#main/files/files.ts'

/** The record that one of our files holds; null when the file is missing, can't be read or says anything else. */
export function readRecord<Value>(path: string, record: z.ZodType<Value>): Value | null {
  try {
    return record.parse(JSON.parse(readOwnFile(path) ?? ''))
  } catch {
    return null
  }
}

/**
 * A record of the person's choices in a file of its own, read when it is first needed and then changed only here.
 * Without such a file, or when it holds no such record, it is `usual`.
 */
export function createPrefFile<Value>(path: string, record: z.ZodType<Value>, usual: Value) {
  let known: Value | undefined
  return {
    read(): Value {
      known ??= readRecord(path, record) ?? usual
      return structuredClone(known)
    },
    /** Throws when the record can't be kept; the old one then still holds. */
    write(next: Value): Value {
      const checked = record.parse(next)
      writePrivateFile(path, `${JSON.stringify(checked)}\n`)
      known = checked
      return structuredClone(checked)
    },
  }
}
