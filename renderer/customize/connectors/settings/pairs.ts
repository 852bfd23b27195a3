/**
 * Variables that a command is given, and headers that are sent to an address. What is saved never comes back: such a row has
 * a name alone, until the person enters its value again.
 */
import type { TextValues } from '#renderer/foundation/texts/createTexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/** A header's value is the name of the variable that it is read from. */
export type PairKind = 'env' | 'header'

export interface PairRow {
  key: number
  name: string
  value: string
  /** The Engine has it. */
  saved: boolean
  /** It has it, and is to get another value. */
  replacing: boolean
}

export interface PairIssue {
  key: TextKey
  vars?: TextValues
  /** Whose fault it is. */
  row?: number
}

export const ENV_NAME_RULE = /^[A-Za-z_][A-Za-z0-9_]*$/
export const HEADER_NAME_RULE = /^[\w!#$%&'*+.^`|~-]+$/

let lastKey = 0
export function newPairRow(name = '', saved = false): PairRow {
  lastKey += 1
  return { key: lastKey, name, value: '', saved, replacing: false }
}

export const savedPairRows = (names: readonly string[]): PairRow[] => names.map((name) => newPairRow(name, true))

export const isPendingPair = ({ saved, replacing }: PairRow): boolean => !saved || replacing

export const pendingPairValues = (rows: readonly PairRow[]): Record<string, string> =>
  Object.fromEntries(rows.filter(isPendingPair).map(({ name, value }) => [name.trim(), value.trim()]))

const words = {
  env: { name: 'connectors.env.name', badName: 'connectors.env.bad_name', empty: 'connectors.env.empty' },
  header: {
    name: 'connectors.headers.name',
    badName: 'connectors.headers.bad_name',
    empty: 'connectors.headers.empty',
  },
} as const

export const pairLabel = ({ name }: Pick<PairRow, 'name'>, kind: PairKind): string =>
  name.trim() || translate(words[kind].name)

/** The first thing that keeps the rows from being saved. */
export function pairRowsIssue(rows: readonly PairRow[], kind: PairKind): PairIssue | null {
  const seen = new Set<string>()
  for (const row of rows) {
    const issue = issueOf(row, kind, seen)
    if (issue) return { ...issue, row: row.key }
  }
  return null
}

function issueOf(row: PairRow, kind: PairKind, seen: Set<string>): PairIssue | null {
  const [name, value] = [row.name.trim(), row.value.trim()]
  const vars = { name: pairLabel(row, kind) }
  if (!row.saved && !name) return { key: 'connectors.env.need_name' }
  const rule = kind === 'env' ? ENV_NAME_RULE : HEADER_NAME_RULE
  if (!row.saved && !rule.test(name)) return { key: words[kind].badName }

  const same = kind === 'env' ? name : name.toLowerCase()
  if (seen.has(same)) return { key: 'connectors.env.duplicate', vars }
  seen.add(same)

  if (!isPendingPair(row)) return null
  if (!value) return { key: words[kind].empty, vars }
  if (kind === 'header' && !ENV_NAME_RULE.test(value)) return { key: 'connectors.headers.bad_variable', vars }
  return null
}

/** The rows after somebody else has changed which names are saved. What the person has typed stays. */
export function mergePairRows(rows: readonly PairRow[], names: readonly string[]): PairRow[] {
  const merged = rows.flatMap((row): PairRow[] => {
    const isThere = names.includes(row.name.trim())
    if (row.saved && !row.replacing) return isThere ? [row] : []
    if (row.saved) return [isThere ? row : { ...row, saved: false, replacing: false }]
    return [isThere ? { ...row, name: row.name.trim(), saved: true, replacing: true } : row]
  })
  const missing = names.filter((name) => !merged.some((row) => row.name.trim() === name))
  return [...merged, ...savedPairRows(missing)]
}

/** What was typed here stays here, also when the Engine repeats it. */
export function withholdEchoedValues(problem: string | null, rows: readonly PairRow[]): string | null {
  const values = rows.map(({ value }) => value.trim()).filter(Boolean)
  return problem && !values.some((value) => problem.includes(value)) ? problem : null
}
