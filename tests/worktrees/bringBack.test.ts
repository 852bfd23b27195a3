/*
 * Brings the commits of a worktree's branch back into the main folder with real git in a temporary
 * repository. The command that the renderer's code builds is run by a shell, wrapped in an answer
 * like the Engine's, and parsed into an outcome. The tests then compare this outcome with what the
 * repository holds: the files, the last commit and the status. Failures count as much as
 * successes, since each of them has to leave the main folder as it was.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { BringBackMode, BringBackOutcome } from '#core/records/worktrees.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { jobRequestFingerprint, trimCommand } from '#core/engine/jobFingerprint.ts'
import { bringBackBranch, parseBringBackOutput } from '#renderer/foundation/workspace/bringBack.ts'

/**
 * Stands in for the whole environment of the process, so settings of the machine can't change the
 * results. PATH is needed to find git, and the names are needed to commit.
 */
const environment = {
  ...{ PATH: process.env['PATH'], GIT_CONFIG_GLOBAL: '/dev/null', GIT_CONFIG_NOSYSTEM: '1' },
  ...{ GIT_AUTHOR_NAME: 'A', GIT_AUTHOR_EMAIL: 'a@b.c', GIT_COMMITTER_NAME: 'A', GIT_COMMITTER_EMAIL: 'a@b.c' },
}

/** A repository on `main` with a worktree on `it's`, in which there is one more commit. */
function repository() {
  // The space in the path and the apostrophe in the branch name put the quoting of the command to
  // the test. The real path is taken because the temporary folder may itself be a link.
  const main = realpathSync(mkdtempSync(join(tmpdir(), 'bring back ')))
  onTestFinished(() => rmSync(main, { recursive: true }))
  const tree = join(main, '.ridavuz/worktrees/work')
  const git = (folder: string, ...words: string[]) =>
    execFileSync('git', ['-C', folder, ...words], { env: environment, stdio: 'pipe' })
      .toString()
      .trim()
  const write = (folder: string, name: string, text: string) => writeFileSync(join(folder, name), text)
  const commit = (folder: string, name: string, text: string) => {
    write(folder, name, text)
    git(folder, 'add', name)
    git(folder, 'commit', '-qm', `Change ${name}`)
  }
  git(main, 'init', '-q', '-b', 'main')
  // Keeps the worktree, which lies inside the main folder, out of its status; it would otherwise
  // count as an uncommitted file.
  write(main, '.git/info/exclude', '/.ridavuz/worktrees/\n')
  // Both files exist before the branch begins. The worktree then changes 'a', so a commit to 'b'
  // in the main folder diverges without a conflict.
  for (const name of ['a', 'b']) commit(main, name, 'one\n')
  git(main, 'worktree', 'add', '-q', '-b', "it's", tree)
  commit(tree, 'a', 'two\n')

  /** As the Engine would run it. */
  async function request({ body }: RequestEnvelope) {
    const sent = body as { command: string; env: Record<string, string>; timeout_ms: number; purpose: 'command' }
    const { command, env, timeout_ms: timeoutMs, purpose } = sent
    // A command that fails doesn't throw here; its exit code and output travel on in the answer.
    const ended = spawnSync('sh', ['-c', command], { cwd: tree, env: { ...environment, ...env } })
    const end = { status: 'completed', job_id: 'j', job_status: 'Completed', exit_code: ended.status }
    const about = { id: 'k', store_id: 's', thread_id: 't', workspace: tree, cwd: tree, purpose }
    // The ids match those that bringBack passes in. The fingerprint is taken from the full
    // command, while the job shows it trimmed.
    return {
      status: 200,
      body: {
        operation: { ...about, ...end, created_at_ms: 1, updated_at_ms: 1 },
        job: {
          ...{ job_id: 'j', thread_id: 't', command: trimCommand(command), status: 'Completed', stale: false },
          ...{ exit_code: ended.status, stdout_tail: `${ended.stdout}`, stderr_tail: `${ended.stderr}` },
        },
        request_fingerprint: await jobRequestFingerprint('k', {
          ...{ threadId: 't', workspace: tree, command, env, timeoutMs, purpose },
        }),
      },
    }
  }
  async function bringBack(mode?: BringBackMode): Promise<BringBackOutcome> {
    const options = { storeId: 's', workspace: tree, operationKey: 'k' }
    const told = await bringBackBranch({ request }, 't', main, "it's", options, mode)
    // Only a request that went wrong throws; a conflict or a dirty folder is an ordinary outcome.
    if (!told.ok) throw new Error(`${told.code} ${told.message}`)
    return parseBringBackOutput(told.value)
  }
  const read = (name: string) => readFileSync(join(main, name), 'utf8')
  return { main, tree, git, write, commit, bringBack, read, isClean: () => git(main, 'status', '--porcelain') === '' }
}

type Repository = ReturnType<typeof repository>

test.each<[string, BringBackMode | undefined, (at: Repository) => void, string, string]>([
  ['goes forward where it can', undefined, () => {}, 'ff', 'Change a'],
  [
    'merges where both have gone on',
    undefined,
    ({ main, commit }) => commit(main, 'b', 'two\n'),
    'merge',
    "Merge branch 'it's'",
  ],
  [
    'makes one commit of all',
    'squash',
    ({ tree, commit }) => commit(tree, 'b', 'three\n'),
    'squash',
    'Squashed commit of the following:',
  ],
  ['puts the work on top', 'rebase', ({ main, commit }) => commit(main, 'b', 'two\n'), 'rebase', 'Change a'],
  [
    'isn’t misled by a tag of that name',
    undefined,
    ({ main, git }) => void git(main, 'tag', "it's", 'main'),
    'ff',
    'Change a',
  ],
  [
    'overlooks what this application keeps there',
    'ff',
    ({ main, write }) => write(main, '.ridavuz/own.toml', ''),
    'ff',
    'Change a',
  ],
])('%s', async (_, way, prepare, mode, subject) => {
  const at = repository()
  prepare(at)
  // `way` is what was asked for and `mode` what was done: without a wish it is 'ff' while the main
  // branch stands still, and 'merge' once that has a commit of its own.
  expect(await at.bringBack(way)).toEqual({ kind: 'ok', mode, parentBranch: 'main' })
  expect([at.read('a'), at.git(at.main, 'log', '-1', '--format=%s')]).toEqual(['two\n', subject])
})

test.each<[string, BringBackMode | undefined, (at: Repository) => void, BringBackOutcome]>([
  [
    'what isn’t committed there',
    undefined,
    ({ tree, write }) => write(tree, 'new', ''),
    { kind: 'dirty_worktree', files: ['?? new'] },
  ],
  [
    'what isn’t committed here',
    undefined,
    ({ main, write }) => write(main, 'b', 'x'),
    { kind: 'dirty_parent', files: [' M b'] },
  ],
  [
    'no branch here',
    undefined,
    ({ main, git }) => void git(main, 'checkout', '-q', '--detach'),
    { kind: 'detached_parent' },
  ],
  [
    'a link through which git would write elsewhere',
    'squash',
    ({ main }) => symlinkSync('../a', join(main, '.git/SQUASH_MSG')),
    { kind: 'failed', detail: expect.stringContaining('SQUASH_MSG') },
  ],
])('leaves all as it is for %s', async (_, mode, prepare, outcome) => {
  const at = repository()
  prepare(at)
  expect(await at.bringBack(mode)).toEqual(outcome)
  // The worktree holds 'two' in this file, so 'one' shows that nothing of the branch has arrived.
  expect(at.read('a')).toBe('one\n')
})

test.each(['auto', 'merge', 'squash', 'rebase'] as const)('takes a conflict back, with %s', async (mode) => {
  const at = repository()
  // The same line now reads 'two' in the branch and 'three' here, which no way of bringing back
  // can join.
  at.commit(at.main, 'a', 'three\n')
  expect(await at.bringBack(mode)).toMatchObject({ kind: 'conflict', detail: expect.stringContaining('CONFLICT') })
  // Besides the old text, both folders have to be free of conflict marks and half-finished merges;
  // a rebase could leave them in the worktree too.
  expect([at.read('a'), at.isClean(), at.git(at.tree, 'status', '--porcelain')]).toEqual(['three\n', true, ''])
  // What git remembers of a rebase that is over doesn't stand in the way of the next one.
  expect(await at.bringBack(mode)).toMatchObject({ kind: 'conflict' })
})

test('keeps a file that was saved while it failed', async () => {
  const at = repository()
  const hook = join(at.main, '.git/hooks/pre-commit')
  mkdirSync(join(at.main, '.git/hooks'), { recursive: true })
  // Fails the commit after the squash has already changed the files, and writes to 'b' in the same
  // moment, as an editor might.
  writeFileSync(hook, '#!/bin/sh\necho mine > b\nexit 1\n')
  // Git passes over a hook that isn't executable.
  chmodSync(hook, 0o755)
  expect(await at.bringBack('squash')).toMatchObject({ kind: 'failed' })
  // The branch's change to 'a' is undone, while 'b', which the branch never touched, keeps what
  // was saved meanwhile.
  expect([at.read('a'), at.read('b')]).toEqual(['one\n', 'mine\n'])
  // A message left behind would be offered by git for the next commit.
  expect(existsSync(join(at.main, '.git/SQUASH_MSG'))).toBe(false)
})
