/**
 * Which servers of a pasted setup can be added at once: those that need no secrets, and whose command or address has a known,
 * narrow shape. A setup comes from somewhere, and a person reads a name and a line, not what a clever argument does.
 */

/** What tokens of well-known services begin with. */
const SECRET_SHAPE = /(?:^|[^a-z0-9])(?:sk-|gh[pousr]_|github_pat_|xox[bapres]-|AKIA[A-Z0-9]{12}|eyJ[\w-]*\.[\w-]+\.)/i

export const hasSecretShape = (text: string): boolean => SECRET_SHAPE.test(text)

/** Of servers and tools. */
export const PORTABLE_NAME_RULE = /^[a-zA-Z0-9_][a-zA-Z0-9_.-]{0,63}$/

export const isPortableName = (name: unknown): name is string =>
  typeof name === 'string' && PORTABLE_NAME_RULE.test(name) && !hasSecretShape(name)

export interface ImportCommand {
  command: string
  args: string[]
}

const program = /^(?:(?:[A-Za-z]:)?[/\\][\w .+\-/\\]+[/\\])?[A-Za-z0-9_][A-Za-z0-9_.+-]*$/
const npmPackage = /^(?:@[a-z0-9_.-]+\/)?[a-z0-9][a-z0-9._-]*(?:@[a-z0-9][a-z0-9._-]*)?$/i
const filesPackage = /^@modelcontextprotocol\/server-filesystem(?:@|$)/i
const pythonPackage = /^[a-z0-9][a-z0-9._-]*(?:==[a-z0-9._-]+)?$/i
const folder = /^(?:[A-Za-z]:)?[/\\][\w .+\-/\\]*$/
const script = /^(?:[A-Za-z]:)?[/\\][\w .+\-/\\]+\.(?:[mc]?js|py)$/
const image = /^[a-z0-9][a-z0-9._/-]*(?::[A-Za-z0-9_.-]+)?$/
const imageFlags = ['-i', '--interactive', '--rm', '--init']

/** Only one file server takes anything beside its name: the folders that it may read. */
function isPackage([name = '', ...rest]: readonly string[]) {
  return (
    npmPackage.test(name) && (rest.length === 0 || (filesPackage.test(name) && rest.every((one) => folder.test(one))))
  )
}

const only = (pattern: RegExp) => (args: readonly string[]) => args.length === 1 && pattern.test(args[0]!)
const npx = (args: readonly string[]) => isPackage(args[0] === '-y' || args[0] === '--yes' ? args.slice(1) : args)

/** Which arguments each program may have. */
const programs: ReadonlyMap<string, (args: readonly string[]) => boolean> = new Map([
  ['npx', npx],
  ['bunx', npx],
  ['pnpm', ([first, ...rest]) => first === 'dlx' && isPackage(rest)],
  ['uvx', only(pythonPackage)],
  ['node', only(script)],
  ['python', only(script)],
  ['python3', only(script)],
  [
    'docker',
    ([first, ...rest]) =>
      first === 'run' && rest.slice(0, -1).every((one) => imageFlags.includes(one)) && image.test(rest.at(-1) ?? ''),
  ],
])

/** Null for one that a person has to look at, and add by hand. */
export function checkImportCommand(command: string, args: readonly string[]): ImportCommand | null {
  if (!program.test(command)) return null
  const name = command
    .split(/[/\\]/)
    .at(-1)!
    .replace(/\.(?:cmd|exe)$/i, '')
  return args.length === 0 || programs.get(name)?.(args) ? { command, args: [...args] } : null
}

export interface ImportUrl {
  url: string
  transport?: 'sse'
}

const loopback = ['localhost', '127.0.0.1', '[::1]']

export function checkImportUrl(text: string, sse: boolean): ImportUrl | null {
  if (/[?#@%\\${}\s]/.test(text) || !/^https?:\/\//.test(text) || !URL.canParse(text)) return null
  const { protocol, hostname, username, password, pathname, href } = new URL(text)
  if (protocol === 'http:' && !loopback.includes(hostname)) return null
  if (username || password || !/^\/[A-Za-z0-9._~/-]*$/.test(pathname)) return null
  return { url: href, ...(sse && { transport: 'sse' }) }
}
