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
  const prepare = (text: string) => {
    let statement = prepared.get(text)
    if (!statement) prepared.set(text, (statement = database.prepare(text)))
    return statement
  }
  return {
    all: <Row>(text: string, ...values: Value[]) => prepare(text).all(values) as Row[],
    get: <Row>(text: string, ...values: Value[]) => prepare(text).get(values) as Row | undefined,
    run: (text, ...values) => prepare(text).run(values).changes,
    exec: (text) => void database.exec(text),
    inTransaction: () => database.inTransaction,
    close: () => void database.close(),
  }
}

const codeOf = (error: unknown) => String((error as { code?: unknown } | null)?.code ?? '')

/** Another process holds the file just now. */
export const isBusy = (error: unknown) => codeOf(error).startsWith('SQLITE_BUSY')

/** The disk takes nothing more, and nothing of the change was kept. Writing works again once there is room. */
export const isFull = (error: unknown) => /^(SQLITE_FULL|ENOSPC|EDQUOT)/.test(codeOf(error))
