/**
 * Commands that differ only in the files that they are about can be allowed by their beginning: "node --test *". These test,
 * check, build or look, whatever stands behind it. Of all others only the very line is allowed.
 */
const options = (names: string) => new RegExp(`^--?(?:${names})(?:=|$)`)

/** By these, code comes along, or it is named what is to run. */
const bringCode = options(
  '[cdeopr]|pe|eval|print|exec|require|import|preload|(?:experimental-)?loader|config|plugin|toolexec|vettool|script-shell|node-options|prefix|(?:user|global)config',
)

const known: [beginning: RegExp, forbidden?: RegExp][] = [
  [/^node --test/, bringCode],
  [/^(?:npm|pnpm|yarn|bun) (?:test|run [\w:.-]+)/, bringCode],
  [/^python3? -m (?:pytest|unittest|mypy)/, bringCode],
  [/^(?:vitest|jest|mocha|ava)(?: run)?/, bringCode],
  [/^(?:go|cargo|dotnet|swift|mix|flutter|dart) (?:test|vet|build|check|clippy|fmt|format|analyze)/, bringCode],
  [/^(?:pytest|rspec|phpunit|tsc|eslint|prettier|stylelint|mypy|pyright|black|flake8|rubocop|shellcheck)/, bringCode],
  [/^(?:biome|ruff) (?:check|format|lint)/, bringCode],
  [/^git (?:status|diff|log|show|blame)/, options('output|ext-diff')],
  [/^(?:ls|cat|head|tail|wc|grep|stat|du|diff)/],
]

/** Nothing in it means anything to a shell but the spaces. */
const isPlain = (line: string) => /^[\w@%+:,./=-]+(?: [\w@%+:,./=-]+)*$/.test(line)

/** It leads out of the folder. */
const isElsewhere = (word: string) => /(?:^|=)\/|(?:^|[/=])\.\.(?:\/|$)|:\/\//.test(word)

/** Null for a command that can't be allowed like that. */
export function beginningOf(line: string): string | null {
  if (!isPlain(line)) return null
  for (const [pattern, forbidden] of known) {
    const beginning = pattern.exec(line)?.[0]
    if (!beginning || !`${line} `.startsWith(`${beginning} `)) continue
    const rest = line.slice(beginning.length).split(' ')
    return rest.some((word) => isElsewhere(word) || forbidden?.test(word)) ? null : beginning
  }
  return null
}
