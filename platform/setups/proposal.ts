/** What a repository itself says about how a computer is made ready for it. Only its files are looked at; nothing runs. */
import { parse } from 'smol-toml'
import { checkoutPath } from '#core/records/environments.ts'
import { isRecord, parseJson } from '#core/records/open.ts'
import { askGit } from '#platform/codeHost/git.ts'
import { machineHas } from '#platform/computers/sandbox.ts'

/**
 * One suggested step, with the file that led to it, so that a reader can see where it comes from.
 */
interface Command {
  phase: 'initialize' | 'maintain' | 'check'
  label: string
  command: string
  /** The file that says so. */
  source: string
  /**
   * The sole value, as a proposal executes none of its commands.
   */
  status: 'not_run'
}

/**
 * `source` does two things: its presence at the top of the repository makes the rule count, and it
 * is then named as the origin of the command.
 */
type Rule = [source: string, label: string, command: string]

const ownFile = '.ridavuz/worktrees.toml'
const python = 'python3 -m venv .venv && .venv/bin/pip install'

/** The first of a line that is there counts. */
const packages: Rule[][] = [
  [
    ['package-lock.json', 'Install packages', 'npm ci'],
    ['npm-shrinkwrap.json', 'Install packages', 'npm ci'],
    ['pnpm-lock.yaml', 'Install packages', 'corepack pnpm install --frozen-lockfile'],
    ['yarn.lock', 'Install packages', 'corepack yarn install --immutable'],
    ['package.json', 'Install packages', 'npm install --no-package-lock'],
  ],
  [
    ['uv.lock', 'Install Python packages', 'uv sync'],
    ['poetry.lock', 'Install Python packages', 'poetry install'],
    ['requirements.txt', 'Install Python packages', `${python} -r requirements.txt`],
    ['pyproject.toml', 'Install Python packages', `${python} -e .`],
  ],
  [['go.mod', 'Fetch Go modules', 'go mod download']],
  [['Cargo.toml', 'Fetch crates', 'cargo fetch']],
  [['Gemfile.lock', 'Install gems', 'bundle install']],
  [['composer.lock', 'Install PHP packages', 'composer install']],
]
/**
 * Unlike in `packages`, none of these shuts out another: a repository with both files gets both
 * checks.
 */
const checks: Rule[] = [
  ['go.mod', 'Build everything', 'go build ./...'],
  ['Cargo.toml', 'Check that it builds', 'cargo check'],
]

/** The same commit gives the same answer. Null when there is no such branch. */
export async function proposeSetup(
  path: string,
  { repo, branch, all }: { repo: string; branch: string | null; all: string[] },
) {
  // The prefix also keeps a branch called `--all` from being read as an option of git: it becomes
  // `refs/heads/--all`, which is merely not found.
  const head = branch ? `refs/heads/${branch}` : 'HEAD'
  // The name is resolved once, and everything below is read from this hash. A push in the meantime
  // can't mix the files of two commits.
  const commitSha = (await askGit(path, ['rev-parse', '--verify', '--quiet', `${head}^{commit}`]))?.trim()
  if (!commitSha) return null
  const name = branch ?? (await askGit(path, ['rev-parse', '--abbrev-ref', 'HEAD']))?.trim()
  // `-z` ends each name with a NUL and leaves unusual names unquoted. Without `-r` only the top
  // level is listed, so a `package-lock.json` in a subfolder leads to nothing.
  const files = (await askGit(path, ['ls-tree', '-z', '--name-only', commitSha])) ?? ''
  const has = new Set(files.split('\0'))
  const read = (file: string) => askGit(path, ['cat-file', 'blob', `${commitSha}:${file}`])

  const commands: Command[] = []
  const add = (phase: Command['phase'], [source, label, command]: Rule) =>
    commands.push({ phase, label, command, source, status: 'not_run' })
  const own = await ownCommands(read)
  for (const command of own) add('initialize', [ownFile, 'Make it ready', command])
  // Commands of the repository's own replace all package rules, while the checks further down are
  // still added. Otherwise each group gives at most one: with `package-lock.json`, `package.json`
  // and `go.mod` these are `npm ci` and `go mod download`.
  for (const rules of own.length > 0 ? [] : packages) {
    const rule = rules.find(([source]) => has.has(source))
    if (rule) add('initialize', rule)
  }
  // The file comes from the repository and may hold anything, so its shape is tested at each level
  // before `build` is believed.
  const scripts = has.has('package.json') ? parseJson(await read('package.json')) : null
  if (isRecord(scripts) && isRecord(scripts.scripts) && typeof scripts.scripts.build === 'string')
    add('check', ['package.json', 'Check that it builds', 'npm run build'])
  for (const rule of checks) if (has.has(rule[0])) add('check', rule)
  // The first word is the program: `corepack pnpm install` gives `corepack`. Own commands are left
  // out, because they are free shell text whose first word needn't be a program.
  const programs = new Set(
    commands.filter(({ source }) => source !== ownFile).map(({ command }) => command.split(' ', 1)[0]!),
  )
  const missing = [...programs].filter((program) => !machineHas(program))
  return {
    ...{ repo, branch: name, commitSha, checkoutPath: checkoutPath(repo, all), platform: 'linux', status: 'proposed' },
    ...{ commands: commands.slice(0, 100), warnings: missing.map((program) => `Cloud computers have no ${program}.`) },
  }
}

/** What makes a new worktree ready does so for a new computer. */
async function ownCommands(read: (file: string) => Promise<string | null>): Promise<string[]> {
  // A file that is missing reads as empty text and one that can't be parsed throws. Both end in an
  // empty list, and then the package rules apply.
  try {
    // `setup_unix` wins where both are given; `setup` is merely its default.
    const { setup = [], setup_unix: commands = setup } = parse((await read(ownFile)) ?? '')
    // A single string becomes a list of one. From `["make ready", 3, " "]` only `make ready` is
    // left.
    return [commands].flat().filter((one): one is string => typeof one === 'string' && one.trim() !== '')
  } catch {
    return []
  }
}
