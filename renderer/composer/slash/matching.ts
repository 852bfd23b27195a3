/** From what is typed to rows. */
import { canonicalSlashName } from '#renderer/shell/actions/slash.ts'
import { isPromptCommand, namesOf, type SlashRow } from './rows.ts'

export interface TypedCommand {
  /** It may still be empty. */
  name: string
  args: string
  /** Nothing follows the name yet, not even a space. */
  isBare: boolean
}

/** A second slash makes it a path, and no command. */
export function parseSlash(draft: string): TypedCommand | null {
  const [, name, rest] = /^\/([^\s/]*)(\s.*)?$/s.exec(draft) ?? []
  return name === undefined ? null : { name, args: rest?.trim() ?? '', isBare: rest === undefined }
}

export function rankSlashRows(rows: readonly SlashRow[], typed: string): SlashRow[] {
  const query = typed.toLowerCase()
  if (canonicalSlashName(query) !== query) return []
  const listed = rows.filter(({ reasonKind }) => reasonKind !== 'later')
  if (!query) return listed.filter(({ discover, action, name }) => discover && (!action || action.slash?.[0] === name))

  const order = (flag: unknown) => (flag ? 1 : 0)
  return listed
    .map((row) => ({ row, score: scoreOf(row, query) }))
    .filter(({ score }) => score > 0)
    .sort(
      (a, b) =>
        b.score - a.score ||
        order(a.row.skill) - order(b.row.skill) ||
        order(a.row.reason) - order(b.row.reason) ||
        a.row.name.localeCompare(b.row.name),
    )
    .map(({ row }) => row)
}

function scoreOf(row: SlashRow, query: string): number {
  const names = namesOf(row)
  const isExact = names.includes(query)
  const begins = names.some((name) => name.startsWith(query))
  const contains = [row.name, row.text].some((text) => text.toLowerCase().includes(query))
  return (isExact ? 3 : 0) + (begins ? 2 : 0) + (contains ? 1 : 0)
}

export function findSlashRow(rows: readonly SlashRow[], typed: string): SlashRow | undefined {
  const name = canonicalSlashName(typed.toLowerCase())
  return rows.find((row) => !row.skill && namesOf(row).includes(name))
}

/** Such a line is a message, which the Engine makes sense of. */
export const takesArguments = (row: SlashRow, args: string): boolean =>
  (isPromptCommand(row) && !row.reason) || (row.name === 'fleet' && args !== '' && args.toLowerCase() !== 'board')
