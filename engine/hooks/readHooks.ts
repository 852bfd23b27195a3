/** Hooks, as a file has them: commands that run by themselves when something happens. */
import { parse, TomlError } from 'smol-toml'
import { fields, text } from '#engine/http/route.ts'
import { readOrdinaryText } from '#engine/run/ordinary.ts'

export interface Hook {
  name: string | null
  event: string
  /** The older form of a condition: the names of tools. */
  matcher: string | null
  /** As it stands there: it can be anything, and what nobody knows never holds. */
  condition: Record<string, unknown> | null
  command: string
  /** Nobody waits for it, and what it says counts for nothing. */
  background: boolean
  /** Null: as long as usual. */
  seconds: number | null
}

export interface HooksOfFile {
  hooks: Hook[]
  /** What couldn't be read, in words for the person. */
  problems: string[]
}

const mostHooks = 200

/** Never rejects. Where there is no such file, there are no hooks. */
export async function readHooks(file: string): Promise<HooksOfFile> {
  try {
    return readHooksText(await readOrdinaryText(file), file)
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    const isMissing = code === 'ENOENT' || code === 'ENOTDIR'
    return { hooks: [], problems: isMissing ? [] : [`${file} can’t be read: ${message}`] }
  }
}

/** `file` names it in problems. */
export function readHooksText(words: string, file: string): HooksOfFile {
  let given: unknown
  try {
    given = parse(words, { integersAsBigInt: 'asNeeded' }).hooks
  } catch (error) {
    const where = error instanceof TomlError ? `, line ${error.line}` : ''
    return { hooks: [], problems: [`${file}${where}: ${(error as Error).message.split('\n', 1)[0]}`] }
  }
  const hooks: Hook[] = []
  const problems: string[] = []
  for (const [at, one] of (Array.isArray(given) ? given : []).entries()) {
    const hook = readHook(fields(one))
    if (hook === null) problems.push(`${file}: hook ${at + 1} has no command.`)
    else if (hooks.length < mostHooks) hooks.push(hook)
  }
  return { hooks, problems }
}

function readHook(one: Record<string, unknown>): Hook | null {
  const command = text(one.command)?.trim()
  if (!command) return null
  const seconds = Number(one.timeout_secs)
  return {
    command,
    name: text(one.name)?.trim() || null,
    event: text(one.event)?.trim() || 'tool_call_before',
    matcher: text(one.matcher)?.trim() || null,
    condition: one.condition === undefined ? null : fields(one.condition),
    background: one.background === true,
    seconds: seconds > 0 ? seconds : null,
  }
}
