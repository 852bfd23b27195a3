/**
 * Stands in for the code host's command-line program. Repositories are bare ones below the folder that comes first in
 * its arguments, each with a file beside it that holds its pull requests; `codeHost.ts` makes both.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'

/**
 * The wrapper script puts the folder first; the rest is what the caller typed. `gh pr view 3
 * --json state` gives `pr`, `view`, `3`, `--json` and `state`, so the first argument of a command
 * is `words[2]`.
 */
const [root, ...words] = process.argv.slice(2)
const home = 'https://github.com'

/**
 * A failure that the real program would report too. The end of the script prints only its message,
 * while any other error shows its stack as a mistake in here.
 */
class Refusal extends Error {}

function refuse(message) {
  throw new Refusal(message)
}

/** Everything that follows `name`, each time it stands there. */
const all = (...names) => words.flatMap((word, at) => (names.includes(word) ? [words[at + 1]] : []))
/**
 * The first value wins, and an option that wasn't given is undefined, which callers use to fall
 * back on a default.
 */
const option = (...names) => all(...names)[0]

/**
 * Throws when git fails and drops what git says about it. The identity is needed for the commits
 * that a merge makes, whatever the computer's own configuration holds.
 */
function git(folder, ...args) {
  const identity = { GIT_AUTHOR_NAME: 'Host', GIT_AUTHOR_EMAIL: 'host@example.com' }
  const committer = { GIT_COMMITTER_NAME: 'Host', GIT_COMMITTER_EMAIL: 'host@example.com' }
  const env = { ...process.env, ...identity, ...committer }
  return execFileSync('git', args, { cwd: folder, env, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).trim()
}

/**
 * Null stands for failure, which differs from an empty answer: `ofFolder` tells a folder that is
 * no repository from one without remotes that way.
 */
function tryGit(folder, ...args) {
  try {
    return git(folder, ...args)
  } catch {
    return null
  }
}

/**
 * `save` writes the same object that `data` hands out, so a command changes it in place and then
 * saves. What was changed but not saved is lost when the process ends.
 */
function open(name) {
  const bare = join(root, 'repositories', `${name}.git`)
  const file = join(root, 'repositories', `${name}.json`)
  if (!existsSync(file)) refuse(`GraphQL: Could not resolve to a Repository with the name '${name}'.`)
  const data = JSON.parse(readFileSync(file, 'utf8'))
  return { name, bare, data, save: () => writeFileSync(file, JSON.stringify(data, null, 2)) }
}

/** The repository that the folder was cloned from. */
function ofFolder() {
  const remotes = tryGit('.', 'remote')
  if (remotes === null)
    refuse('failed to run git: fatal: not a git repository (or any of the parent directories): .git')
  const names = remotes.split('\n').filter(Boolean)
  if (names.length === 0) refuse('no git remotes found')
  const url = git('.', 'remote', 'get-url', names.includes('origin') ? 'origin' : names[0])
  // The remote must be a folder below `repositories`: `<root>/repositories/ada/kite.git` becomes
  // `ada/kite.git` and then the name `ada/kite`. Resolving symbolic links first keeps the same
  // folder from looking like a different one. An address that is no local path counts as outside,
  // like a path that leads upwards.
  const name = existsSync(url) ? relative(join(root, 'repositories'), realpathSync(url)) : '..'
  if (name.startsWith('..'))
    refuse('none of the git remotes configured for this repository point to a known GitHub host.')
  return open(name.replace(/\.git$/, ''))
}

const repository = () => (option('-R', '--repo') ? open(option('-R', '--repo')) : ofFolder())

/**
 * While a pull request from the same repository is open, its ref points to the branch, so this
 * follows each push. After a merge it stays at the commit that was merged.
 */
const headOf = (repo, pull) => tryGit(repo.bare, 'rev-parse', '--verify', `refs/pull/${pull.number}/head`)

/** The tree of both together, or null when they don't fit. */
function mergedTree(repo, pull) {
  // Merges without a working tree, which a bare repository lacks. Git exits with an error on
  // conflicts, which turns into null here; otherwise the first line is the id of the tree.
  const tree = tryGit(repo.bare, 'merge-tree', '--write-tree', `refs/heads/${pull.base}`, headOf(repo, pull))
  return tree?.split('\n')[0] ?? null
}

function describe(repo, pull) {
  const head = headOf(repo, pull)
  // Only an open pull request can conflict. One that is merged isn't tried again.
  const fits = pull.state !== 'OPEN' || mergedTree(repo, pull) !== null
  // Three dots compare with the commit where the branch left its base, so later changes to the
  // base don't count as the pull request's own.
  const range = `refs/heads/${pull.base}...${head}`
  const lines = (tryGit(repo.bare, 'diff', '--numstat', range) ?? '').split('\n').filter(Boolean)
  // A line of `--numstat` is added, removed and path, parted by tabs: `3`, `1`, `kite.txt` adds 3
  // to column 0 and 1 to column 1. Binary files have a hyphen instead of numbers, which counts as
  // 0.
  const sum = (at) => lines.reduce((sum, line) => sum + (Number(line.split('\t')[at]) || 0), 0)
  return {
    ...{ number: pull.number, title: pull.title, body: pull.body, state: pull.state, isDraft: pull.draft },
    url: `${home}/${repo.name}/pull/${pull.number}`,
    mergeable: fits ? 'MERGEABLE' : 'CONFLICTING',
    mergeStateStatus: !fits ? 'DIRTY' : pull.draft ? 'DRAFT' : 'CLEAN',
    reviewDecision: pull.review ?? '',
    ...{ headRefName: pull.head, headRefOid: head, baseRefName: pull.base, isCrossRepository: pull.fork !== null },
    statusCheckRollup: pull.checks,
    ...{ additions: sum(0), deletions: sum(1), changedFiles: lines.length },
  }
}

const find = (repo, reference) => {
  const isNumber = /^\d+$/.test(reference)
  const own = repo.data.pulls.filter((pull) => (isNumber ? pull.number === Number(reference) : pull.head === reference))
  // A branch may have had several pull requests. The open one goes first, and without one the
  // latest counts.
  const found = own.find(({ state }) => state === 'OPEN') ?? own.at(-1)
  if (found) return found
  if (isNumber) refuse(`GraphQL: Could not resolve to a PullRequest with the number of ${reference}.`)
  refuse(`no pull requests found for branch "${reference}"`)
}

/**
 * Answers just the fields asked for after `--json`, with null for those that the record lacks.
 */
const pick = (record) =>
  Object.fromEntries(
    option('--json')
      .split(',')
      .map((name) => [name, record[name] ?? null]),
  )

function view() {
  const repo = repository()
  const pull = describe(repo, find(repo, words[2]))
  // The filter after `--jq` isn't run. Its presence alone chooses the fixed answer below, so a
  // caller that changes its filter needs a change here as well.
  if (!option('--jq')) return pick(pull)
  // Checks come in two shapes: runs with a name, a conclusion and a details address, and plain
  // statuses with a context, a state and a target address. Both end up with the same fields, and
  // null for no checks at all stays null.
  const checks = pull.statusCheckRollup?.map((check) => ({
    ...{ name: check.name ?? check.context ?? '', workflow: check.workflowName ?? '', status: check.status ?? '' },
    ...{ conclusion: check.conclusion ?? check.state ?? '', url: check.detailsUrl ?? check.targetUrl ?? '' },
  }))
  const { mergeable, mergeStateStatus, headRefOid: headSha } = pull
  return { mergeable, mergeStateStatus, headSha, checks: checks ?? null }
}

function create() {
  const repo = repository()
  const [head, base = repo.data.defaultBranch] = [option('--head'), option('--base')]
  if (repo.data.pulls.some((pull) => pull.head === head && pull.state === 'OPEN')) {
    refuse(`a pull request for branch "${head}" into branch "${base}" already exists`)
  }
  // Both branches must already be on the host, so the caller has to push before it creates the
  // pull request.
  for (const branch of [head, base]) {
    if (tryGit(repo.bare, 'rev-parse', '--verify', `refs/heads/${branch}`) === null) {
      refuse(
        `pull request create failed: GraphQL: Head sha can't be blank, Head ref must be a branch (createPullRequest)`,
      )
    }
  }
  // Numbers start at 1 and follow the length of the list, which works because merged pull requests
  // stay in it.
  const number = repo.data.pulls.length + 1
  const [title, body] = [option('--title'), option('--body') ?? '']
  const own = { number, title, body, head, base, draft: words.includes('--draft'), state: 'OPEN', fork: null }
  repo.data.pulls.push({ ...own, author: 'ada', checks: [], updatedAt: new Date().toISOString() })
  // So it shows what is pushed later, too.
  git(repo.bare, 'symbolic-ref', `refs/pull/${number}/head`, `refs/heads/${head}`)
  repo.save()
  return `${home}/${repo.name}/pull/${number}`
}

function merge() {
  const repo = repository()
  const pull = find(repo, words[2])
  const head = headOf(repo, pull)
  const expected = option('--match-head-commit')
  const base = `refs/heads/${pull.base}`
  if (pull.state !== 'OPEN') refuse(`Pull request #${pull.number} was already merged`)
  if (pull.draft) refuse('GraphQL: Pull Request is still a draft (mergePullRequest)')
  // The caller names the commit that it looked at. If somebody has pushed since, the merge is
  // refused instead of taking in work that nobody saw.
  if (expected && expected !== head) refuse('GraphQL: Head branch was modified. Review and try the merge again.')
  const tree = mergedTree(repo, pull)
  if (!tree) refuse(`Pull request #${pull.number} is not mergeable: the merge commit cannot be cleanly created.`)
  // With `--merge` the commit has both sides as parents. Any other way of merging gives one commit
  // on top of the base, so squashing and rebasing look alike here.
  const parents = words.includes('--merge') ? ['-p', base, '-p', head] : ['-p', base]
  const message = `${pull.title} (#${pull.number})`
  const commit = git(repo.bare, 'commit-tree', ...parents, '-m', message, tree)
  // The base moves only after all the checks have passed and the commit exists, so a refusal
  // leaves the repository as it was.
  git(repo.bare, 'update-ref', base, commit)
  // Replaces the link to the branch with the commit itself, so later pushes to the branch don't
  // change what this pull request shows. Without `--no-deref` git would write through the link to
  // the branch and leave the link in place.
  git(repo.bare, 'update-ref', '--no-deref', `refs/pull/${pull.number}/head`, head)
  Object.assign(pull, { state: 'MERGED', updatedAt: new Date().toISOString() })
  repo.save()
  return ''
}

function clone() {
  const { bare } = open(words[2])
  // Clones into the caller's folder, under the name given or else the part after the slash:
  // `ada/kite` goes to `kite`.
  git('.', 'clone', '-q', bare, words[3] ?? words[2].split('/')[1])
  return ''
}

/** A pull request as lists have it. */
function node(repo, pull) {
  // Without checks the whole rollup is null; an empty list gives a rollup with a count of 0.
  const checks = pull.checks && { state: null, contexts: { totalCount: pull.checks.length, nodes: pull.checks } }
  return {
    ...describe(repo, pull),
    ...{ updatedAt: pull.updatedAt, author: { login: pull.author }, repository: { nameWithOwner: repo.name } },
    headRepositoryOwner: { login: pull.fork ?? repo.name.split('/')[0] },
    reviewRequests: { nodes: [] },
    commits: { nodes: [{ commit: { statusCheckRollup: checks } }] },
  }
}

const openOnes = (repo) => repo.data.pulls.filter(({ state }) => state === 'OPEN').map((pull) => node(repo, pull))

function everyRepository() {
  const place = join(root, 'repositories')
  // Repositories lie two levels deep, by owner and name. The `.json` beside each bare folder marks
  // it, so `ada/kite.json` opens `ada/kite` and `kite.git` is passed over.
  return readdirSync(place).flatMap((owner) =>
    readdirSync(join(place, owner)).flatMap((name) =>
      name.endsWith('.json') ? [open(`${owner}/${name.replace(/\.json$/, '')}`)] : [],
    ),
  )
}

function graphql() {
  // Splits at the first equals sign only, since a query may hold more of them, and the `s` flag
  // lets the value run over several lines. `owner=ada` becomes the pair `owner` and `ada`.
  const fields = Object.fromEntries(all('-f', '-F').map((field) => field.split(/=(.*)/s).slice(0, 2)))
  const pageInfo = { hasNextPage: false, endCursor: null }
  const viewer = { login: 'ada' }
  // The query isn't parsed; a word in it decides which fixed answer comes back. A search gives
  // every open pull request on the host, whatever its terms, and always as a single page.
  if (fields.query.includes('search(')) {
    const nodes = everyRepository().flatMap(openOnes)
    return { data: { viewer, search: { issueCount: nodes.length, pageInfo, nodes } } }
  }
  // The real program fills in `{owner}` from the current folder, so here it means the repository
  // that the folder was cloned from.
  const repo = fields.owner === '{owner}' ? ofFolder() : open(`${fields.owner}/${fields.name}`)
  if (fields.query.includes('pullRequest(')) {
    const { body, additions, deletions, changedFiles } = describe(repo, find(repo, fields.number))
    const pullRequest = { body, additions, deletions, changedFiles, reviewThreads: { nodes: [] } }
    return { data: { repository: { pullRequest } } }
  }
  const nodes = openOnes(repo)
  const pullRequests = { totalCount: nodes.length, pageInfo, nodes }
  return { data: { viewer, repository: { nameWithOwner: repo.name, pullRequests } } }
}

const commands = {
  'pr view': view,
  'pr create': create,
  'pr merge': merge,
  'repo view': () => pick(repository().data.methods),
  'repo clone': clone,
  'api graphql': graphql,
}

try {
  // Checked before the command is even looked up, so a signed-out host refuses everything in the
  // same way.
  if (existsSync(join(root, 'signed-out'))) refuse('To get started with GitHub CLI, please run:  gh auth login')
  const command = commands[words.slice(0, 2).join(' ')] ?? refuse(`unknown command "${words.join(' ')}"`)
  const said = command()
  // Commands that answer text print it as a line; objects are printed as JSON.
  process.stdout.write(typeof said === 'string' ? `${said}\n` : JSON.stringify(said))
} catch (error) {
  process.stderr.write(`${error instanceof Refusal ? error.message : error.stack}\n`)
  // Sets the code and lets the process end by itself, so that the message isn't cut off.
  process.exitCode = 1
}
