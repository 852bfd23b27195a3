/** Why the code host's program gave no answer. */
import type { GhAnswer, GhProblem, PullRequestList } from '#core/records/pullRequests.ts'
import { redactSecrets } from '#core/secrets/redact.ts'

/** A run of the program that came to its end. */
export interface GhRun {
  exitCode: number
  output: string
  errors: string
}

/** The end of what a program said, as a person may see it. */
export const messageOf = (said: string, most = 600) => redactSecrets(said.trim()).slice(-most)

const problems: [kind: 'missing' | 'signed_out' | 'not_github', said: RegExp][] = [
  ['missing', /command not found|gh: not found|executable file not found/i],
  ['signed_out', /gh auth login|not logged in|authentication required|http 401|bad credentials/i],
  [
    'not_github',
    /no git remotes|none of the git remotes|not a git repository|could not determine|unable to determine|no github remotes/i,
  ],
]

export function classifyGhFailure({ exitCode, output, errors }: GhRun): GhProblem {
  const said = errors.trim() || output.trim()
  if (exitCode === 127) return { kind: 'missing' }
  const [kind] = problems.find(([, shape]) => shape.test(said)) ?? []
  return kind ? { kind } : { kind: 'unavailable', message: messageOf(said) }
}

/**
 * What a run says, by whoever can read it: `parse` answers null for what is no answer. A list may come with errors, and
 * is one all the same.
 */
export function readGhRun<Value extends object>(run: GhRun, parse: (output: string) => Value | null): GhAnswer<Value> {
  const value = run.output.trim() ? parse(run.output) : null
  const warning = value && (value as Partial<PullRequestList>).warning
  if (value && (run.exitCode === 0 || warning)) return { ok: true, value }
  if (run.exitCode === 0) return { ok: false, problem: { kind: 'unavailable', message: '' } }
  return { ok: false, problem: classifyGhFailure(run) }
}
