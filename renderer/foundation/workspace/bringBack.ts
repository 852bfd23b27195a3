/**
 * Brings the branch of a worktree into the branch that the repository's main checkout shows, by a script that the Engine
 * runs in the worktree. For hosts that can't do it themselves.
 */
import type { BringBackMode, BringBackOutcome } from '#core/records/worktrees.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { failed } from './engineCall.ts'
import {
  type JobOptions,
  type JobResult,
  type JobRunResult,
  newJobOperationKey,
  runJobOperation,
} from './jobs/operations.ts'
import { isSafeRefArgument, shellQuote } from './jobs/shell.ts'

/** What the script says stands on lines that begin so. */
const mark = 'VL_BRING_BACK_'

/**
 * The result tells how the job ran. Whether the branch was brought in has to be read from its
 * output with `parseBringBackOutput`, since the script reports conflicts and refusals there.
 */
export async function bringBackBranch(
  host: EngineHost,
  threadId: string,
  parentFolder: string,
  branch: string,
  options: JobOptions = {},
  mode: BringBackMode = 'auto',
): Promise<JobResult<JobRunResult>> {
  const [repo, name] = [parentFolder.trim(), branch.trim()]
  if (!repo || !isSafeRefArgument(name)) {
    // Nothing has run at this point, but the result still carries an operation key: the caller's,
    // or else a new one.
    return { ...failed(400, 'invalid_argument'), operationKey: options.operationKey ?? newJobOperationKey() }
  }
  // The order matters: `checks` uses `$repo` and `$branch` and defines the shell functions that
  // the steps call. It also exits before any step when a checkout has changes or a merge is under
  // way.
  const script = [`repo=${shellQuote(repo)}`, `branch=${shellQuote(name)}`, checks, steps[mode]].join('\n')
  // Without the first setting git could wait for a name or password that nobody can type.
  const env = { GIT_TERMINAL_PROMPT: '0', NO_COLOR: '1' }
  // `options` comes last and wins. An `env` in it would replace this one whole, not add to it.
  return runJobOperation(host, threadId, script, { env, timeoutMs: 120_000, ...options })
}

// The script -------------------------------------------------------------------------------------------------------------

/** `from` is the whole name, because a tag could be called like the branch. What git left of a rebase that is over is no sign of one. */
const checks = String.raw`
# A clean-up would also delete what another repository has stored where an agent's link leads.
git() { command git -c gc.auto=0 -c maintenance.auto=false "$@"; }
say() { printf '${mark}%s\n' "$1"; }
home() { git -C "$repo" "$@"; }
under_way() {
  for head in MERGE_HEAD CHERRY_PICK_HEAD REVERT_HEAD; do
    git -C "$1" rev-parse --verify -q "$head" >/dev/null 2>&1 && return 0
  done
  for folder in rebase-merge rebase-apply; do
    (cd "$1" && test -d "$(git rev-parse --git-path "$folder")") && return 0
  done
  return 1
}
from="refs/heads/$branch"
changed=$(git status --porcelain) || exit 1
if [ -n "$changed" ]; then say DIRTY_WORKTREE; printf '%s\n' "$changed"; exit 9; fi
if under_way .; then say MERGE_IN_PROGRESS; exit 6; fi
changed=$(home status --porcelain) || exit 1
changed=$(printf '%s\n' "$changed" | grep -v '^?? "\{0,1\}\.ridavuz/')
if [ -n "$changed" ]; then say DIRTY_PARENT; printf '%s\n' "$changed"; exit 2; fi
if under_way "$repo"; then say MERGE_IN_PROGRESS; exit 6; fi
parent=$(home symbolic-ref --quiet --short HEAD) || { say DETACHED_PARENT; exit 3; }
if [ "$parent" = "$branch" ]; then say SAME_BRANCH; exit 4; fi
# What an agent may have left in git's own folder, for git to write through.
stray=$(cd "$repo" && cd "$(git rev-parse --git-common-dir)" && find . \( -path ./objects -o -path ./hooks \
  -o -path ./modules -o -path ./.ridavuz -o -path ./info/exclude -o -path ./info/attributes \) -prune \
  -o ! -type f ! -type d ! -type s -print)
if [ -n "$stray" ]; then printf 'Remove these links from .git first:\n%s\n' "$stray" >&2; say FAILED; exit 7; fi
done_by() { say "OK:$parent:$1"; exit 0; }
unmerged() { home diff --name-only --diff-filter=U 2>/dev/null; }
give_up() { if [ -n "$1" ]; then say CONFLICT; exit 5; fi; say FAILED; exit 7; }
forward() { home merge --ff-only -- "$from"; }
join() {
  home merge --no-edit -m "Merge branch '$branch'" -- "$from" && done_by merge
  conflicts=$(unmerged)
  home rev-parse --verify -q MERGE_HEAD >/dev/null 2>&1 && home merge --abort >/dev/null 2>&1
  give_up "$conflicts"
}`

/**
 * `done_by` and `give_up` exit, so the lines after them run only when the step before has failed:
 * 'auto' reaches `join` only if it can't fast-forward. Conflicts are looked up before the abort or
 * reset, which wipes their traces. 'squash' empties `conflicts` when the reset fails, so CONFLICT
 * is said only if the reset worked. 'rebase' rewrites the branch in the worktree first and then
 * only forwards the parent.
 */
const steps: Record<BringBackMode, string> = {
  auto: 'forward && done_by ff\njoin',
  ff: 'forward && done_by ff\nsay NOT_FF; exit 8',
  merge: 'join',
  // Only what the squash has touched goes back: somebody may have saved a file meanwhile.
  squash: `
forget() { rm -f "$(home rev-parse --absolute-git-dir)/SQUASH_MSG"; }
if home merge --squash -- "$from"; then
  if home diff --cached --quiet; then forget; done_by squash; fi
  home commit --no-edit && done_by squash
fi
conflicts=$(unmerged)
if home reset --merge HEAD >/dev/null; then forget; else conflicts=; fi
give_up "$conflicts"`,
  rebase: `
if git rebase -- "refs/heads/$parent"; then
  forward && done_by rebase
  say FAILED; exit 7
fi
under_way . && conflicts=yes
git rebase --abort >/dev/null 2>&1
give_up "$conflicts"`,
}

// What it says -----------------------------------------------------------------------------------------------------------

const wayOf = (text: string) => (['merge', 'squash', 'rebase'] as const).find((way) => way === text) ?? 'ff'

const noPermission =
  /operation not permitted|permission denied|read-only file system|unable to (?:unlink|create|write)|eperm|eacces/i

export function parseBringBackOutput({ stdout, stderr, exitCode }: JobRunResult): BringBackOutcome {
  const lines = stdout.split(/\r?\n/)
  // Compares whole lines and gives an index; 0 is a hit too, hence the `>= 0` below.
  const said = (word: string) => lines.indexOf(mark + word)
  // Needs both the exit code 0 and the line; either alone is no success.
  const ok = exitCode === 0 && lines.find((line) => line.startsWith(`${mark}OK:`))?.slice(`${mark}OK:`.length)
  if (ok) {
    // `OK:main:squash` leaves `main:squash`, which is cut at index 4 into the parent `main` and
    // the way `squash`.
    const colon = ok.lastIndexOf(':')
    if (colon < 0) return { kind: 'ok', mode: 'ff', parentBranch: ok }
    return { kind: 'ok', mode: wayOf(ok.slice(colon + 1)), parentBranch: ok.slice(0, colon) }
  }
  for (const kind of ['dirty_worktree', 'dirty_parent'] as const) {
    const at = said(kind.toUpperCase())
    // The script exits right after the list, so all that follows the mark belongs to it. Only the
    // end is trimmed, because a status line may begin with a blank that means something, as in ` M
    // a.ts`.
    const files = lines.slice(at + 1).map((line) => line.trimEnd())
    if (at >= 0) return { kind, files: files.filter(Boolean) }
  }
  for (const kind of ['merge_in_progress', 'detached_parent', 'same_branch'] as const) {
    if (said(kind.toUpperCase()) >= 0) return { kind }
  }
  const words = `${stderr}\n${stdout}`.replace(new RegExp(`${mark}\\S*`, 'g'), '').trim()
  // Redacted before it is cut: half a secret at the edge might not be recognised any more.
  const detail = redactSecrets(words).slice(-2000)
  // Must come before NOT_FF, which the script says whenever `forward` fails, also when git was
  // merely not allowed to write.
  if (noPermission.test(detail)) return { kind: 'permission_denied', detail }
  if (said('NOT_FF') >= 0) return { kind: 'not_fast_forward', detail }
  // Anything without a known mark ends as 'failed', also a script that stopped before it could say
  // something.
  return { kind: said('CONFLICT') >= 0 ? 'conflict' : 'failed', detail }
}
