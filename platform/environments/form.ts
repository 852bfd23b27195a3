/** Reads what a person wants an environment to be. What no cloud computer could heed isn't taken. */
import { ENVIRONMENT_LIMITS as limits, isRepository } from '#core/records/environments.ts'
import { isRecord } from '#core/records/open.ts'
import { type Answer, problem } from '#platform/http/route.ts'

/** What a computer begins with. */
export interface Setup {
  /**
   * Null when the person named no branch.
   */
  repositories: { repo: string; branch: string | null }[]
  script: string
}

export interface EnvironmentForm extends Setup {
  name: string
  /** Variables that get a value, and those that lose theirs. */
  set: Map<string, { value: string; secret: boolean }>
  clear: string[]
}

/** The only one there is. */
export const theSize = 'default'

const bytesOf = (text: string) => Buffer.byteLength(text)
/**
 * Follows what Git allows in a branch name. A dash in front is refused too, as a command would
 * take it for an option: `feature/x` passes, `--upload-pack=x` doesn't.
 */
export const isBranch = (name: string) =>
  name.length <= 255 && !/^[-/.]|\.\.|@\{|\/[/.]|\.lock$|[/.]$|[\p{Cc} ~^:?*[\\]/u.test(name)

/** Would steer the computer or its Engine, or never reach a command there. */
const isReserved =
  /^((RIDAVUZ|ELECTRON|NPM|GIT|LD|BASH|LC)_.*|NODE_(OPTIONS|PATH)|PATH|HOME|USER|LOGNAME|SHELL|PWD|OLDPWD|IFS|ENV|SHELLOPTS|TERM|COLORTERM|LANG|TMPDIR|_)$/i
/**
 * Takes an optional middle part: OPENAI_API_KEY and OPENAI_TEAM_API_KEY match, OPENAI_BASE_URL
 * doesn't.
 */
const isModelKey = /^(ANTHROPIC|OPENAI|GEMINI|GOOGLE|OPENROUTER|MISTRAL|GROQ|XAI|DEEPSEEK)(_\w+)?_API_KEY$/i

type Wrong = (what: string, field: string) => void

/** Calls `read` and answers what it found, or all that it complained about. */
function checked<Found>(read: (wrong: Wrong) => Found): Found | Answer {
  // Reading goes on after a complaint, so the details list every problem, while the answer's code
  // is that of the first. What was found is dropped as soon as there is one.
  const problems: { code: string; field: string }[] = []
  const found = read((what, field) => problems.push({ code: `environment_${what}`, field }))
  return problems[0] ? problem(422, problems[0].code, { details: { problems } }) : found
}

function readSetup({ repositories = [], setup }: Record<string, unknown>, wrong: Wrong): Setup {
  const all: Setup['repositories'] = []
  if (!Array.isArray(repositories)) wrong('repository_invalid', 'repositories')
  else if (repositories.length > limits.repositoriesMax) wrong('repositories_too_many', 'repositories')
  else
    for (const one of repositories) {
      // Anything that isn't a record counts as one without a repository, and is refused below.
      const { repo, branch = null } = isRecord(one) ? one : {}
      const isWhole = typeof repo === 'string' && isRepository(repo)
      if (!isWhole || !(branch === null || (typeof branch === 'string' && isBranch(branch))))
        wrong('repository_invalid', 'repositories')
      else if (all.some((other) => other.repo.toLowerCase() === repo.toLowerCase()))
        wrong('repository_duplicated', 'repositories')
      else all.push({ repo, branch: branch || null })
    }
  const script = isRecord(setup) ? (setup.script ?? '') : ''
  // The limit is in bytes, not characters. Text with a NUL and anything but text get the same code
  // as a script that is too long.
  if (typeof script !== 'string' || script.includes('\0') || bytesOf(script) > limits.setupScriptMaxBytes) {
    wrong('setup_script_too_large', 'setup.script')
    return { repositories: all, script: '' }
  }
  return { repositories: all, script }
}

function readVariables(variables: unknown, wrong: Wrong): Pick<EnvironmentForm, 'set' | 'clear'> {
  const { set = {}, clear = [] } = isRecord(variables) ? variables : {}
  const values: EnvironmentForm['set'] = new Map()
  for (const [name, given] of Object.entries(isRecord(set) ? set : {})) {
    // Cut to the longest name allowed, so that an overlong one isn't sent back whole.
    const field = `variables.${name.slice(0, limits.variableNameMaxChars)}`
    // Secret unless the form says exactly false.
    const { value, secret = true } = isRecord(given) ? given : {}
    // The first rule that a variable breaks decides its code, so each gets at most one complaint
    // here.
    if (!/^[A-Z_]\w*$/i.test(name) || name.length > limits.variableNameMaxChars) wrong('variable_name_invalid', field)
    else if (isReserved.test(name)) wrong('variable_name_reserved', field)
    else if (isModelKey.test(name)) wrong('variable_name_model_key', field)
    else if (typeof value !== 'string' || value.includes('\0')) wrong('variable_value_invalid', field)
    else if (bytesOf(value) > limits.variableValueMaxBytes) wrong('variable_value_too_large', field)
    else values.set(name, { value, secret: secret !== false })
  }
  const names = Array.isArray(clear) ? clear.filter((name) => typeof name === 'string') : []
  // A name can't both get a value and lose it. Names refused above aren't in `values` and raise no
  // second complaint.
  if (names.some((name) => values.has(name))) wrong('variable_duplicated', 'variables')
  return { set: values, clear: names }
}

/** Null when all is well. */
function notHeeded({ network, size }: Record<string, unknown>): Answer | null {
  // Comes before the form is read, so its refusal stands alone, without a list of problems.
  if (isRecord(network) && network.preset !== 'open') return problem(422, 'computer_environment_unsupported')
  return size === undefined || size === theSize ? null : problem(422, 'computer_size_unavailable')
}

export const readSetupForm = (body: Record<string, unknown>): Setup | Answer =>
  notHeeded(body) ?? checked((wrong) => readSetup(body, wrong))

export const readEnvironmentForm = (body: Record<string, unknown>): EnvironmentForm | Answer =>
  notHeeded(body) ??
  checked((wrong) => {
    const name = typeof body.name === 'string' ? body.name.trim() : ''
    // Spaces and line breaks at the ends are gone by now, so this finds control characters within
    // the name, as in `a\nb`.
    if (!name || name.length > limits.nameMaxChars || /\p{Cc}/u.test(name)) wrong('name_invalid', 'name')
    // All three parts are read even when the name is wrong, so the person learns of every problem
    // at once.
    return { name, ...readSetup(body, wrong), ...readVariables(body.variables, wrong) }
  })
