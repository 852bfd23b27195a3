import { pathToFileURL } from 'node:url'
import Database from 'libsql'

type Value = string | number | null

/** One connection to an SQLite file. Every call runs to its end before it comes back. */
export interface Sql {
  all<Row>(text: string, ...values: Value[]): Row[]
  /** The first row. The library adds a member of its own to it, so it is no record to hand on. */
  get<Row>(text: string, ...values: Value[]): Row | undefined
  /** How many rows it changed. */
  run(text: string, ...values: Value[]): number
  exec(text: string): void
  inTransaction(): boolean
}

/** `patience`: how many milliseconds a call may wait, blocking everything else, for another process to let go. */
export function openSql(path: string, patience: number): Sql & { close(): void } {
  const database = new Database(path, { timeout: patience })
  const prepared = new Map<string, Database.Statement>()
  function use<Answer>(text: string, act: (statement: Database.Statement) => Answer, made = () => text): Answer {
    let statement = prepared.get(text)
    if (!statement) prepared.set(text, (statement = database.prepare(made())))
    try {
      return act(statement)
    } catch (error) {
      // One that has failed keeps its old values: it would answer the next question with the answer to this one.
      prepared.delete(text)
      throw error
    }
  }
  const query = <Answer>(text: string, act: (statement: Database.Statement) => Answer) =>
    use(text, act, () => withTextAsBytes(database, text))
  return {
    all: <Row>(text: string, ...values: Value[]) => query(text, (asked) => asked.all(values).map(readTexts) as Row[]),
    get: <Row>(text: string, ...values: Value[]) =>
      query(text, (asked) => readTexts(asked.get(values)) as Row | undefined),
    run: (text, ...values) => use(text, (change) => change.run(values).changes),
    exec: (text) => void database.exec(text),
    inTransaction: () => database.inTransaction,
    close: () => void database.close(),
  }
}

/**
 * The library ends the process when a text isn't UTF-8, as after damage on the disk, and cuts one at a zero byte. So texts
 * leave SQLite as bytes. What a pragma answers is no text of ours.
 */
function withTextAsBytes(database: Database.Database, text: string) {
  if (/^\s*pragma\b/i.test(text)) return text
  const columns = database.prepare(text).columns()
  const read = columns.map(
    ({ name }) => `iif(typeof("${name}") = 'text', cast("${name}" as blob), "${name}") as "${name}"`,
  )
  return `select ${read.join(', ')} from (${text})`
}

const utf8 = new TextDecoder('utf-8', { ignoreBOM: true })

function readTexts(row: unknown) {
  const values = row as Record<string, unknown> | undefined
  for (const name in values) {
    const value = values[name]
    if (value instanceof ArrayBuffer || value instanceof Uint8Array) values[name] = utf8.decode(value)
  }
  return values
}

/** The name of a file that has to be there; by its path alone a missing one would be made. */
export const existing = (path: string) => `${pathToFileURL(path).href}?mode=rw`

const codeOf = (error: unknown) => String((error as { code?: unknown } | null)?.code ?? '')

/** Another process holds the file just now. */
export const isBusy = (error: unknown) => codeOf(error).startsWith('SQLITE_BUSY')

/** Parts of the file are missing, or are not what was written. */
export const isDamaged = (error: unknown) => /^SQLITE_(CORRUPT|NOTADB|IOERR_SHORT_READ)/.test(codeOf(error))

/** The disk takes nothing more, and nothing of the change was kept. Writing works again once there is room. */
export const isFull = (error: unknown) => /^(SQLITE_FULL|ENOSPC|EDQUOT)/.test(codeOf(error))

/**
 * The disk can only be read, as one can from the moment that it has a fault: then nothing can be written even to a file
 * that was open before. Nothing of the change was kept.
 */
export const isReadOnly = (error: unknown) => /^(SQLITE_READONLY$|SQLITE_IOERR_WRITE|EROFS)/.test(codeOf(error))
