/** Git in the checkout of a folder or a conversation: what has changed there, and what the person does about it. */
import {
  anything,
  countOrNone,
  flagOrFalse,
  listOfWords,
  orElse,
  orNull,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNone,
  wordsOrNull,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const GitFileStatus = record(() => ({
  path: words,
  /** Git's letters for the index and for the files; a blank where nothing has changed. */
  index: orElse(words, ' '),
  worktree: orElse(words, ' '),
  staged: flagOrFalse,
  /** 'untracked', 'conflicted', 'added', 'deleted', 'modified', 'renamed' or 'copied'. */
  status: orElse(words, 'unknown'),
  /** Where a renamed file comes from. Its row stands for both paths. */
  old_path: wordsOrNone,
  /** What the row was made of. Begins with "c-" where a change can be bound to it. */
  rev: wordsOrNone,
}))
export type GitFileStatus = z.infer<typeof GitFileStatus>

export const GitStatus = record(() => ({
  git_repo: z.boolean(),
  /** The root of the checkout. */
  workspace: wordsOrNull,
  /** There is a repository, but nobody can tell how it stands. Nothing can be bound to it. */
  status_unavailable: flagOrFalse,
  branch: wordsOrNone,
  detached: flagOrFalse,
  /** The short name of the last commit, and the whole one. */
  head: wordsOrNone,
  head_oid: wordsOrNone,
  upstream: wordsOrNull,
  /** Counted exactly where there is an upstream. */
  ahead: z.number().nullish(),
  behind: z.number().nullish(),
  /** What the index is made of, and what all of it is, files included. */
  index_token: wordsOrNone,
  revision: wordsOrNone,
  /** Another one whenever anything here is, or a branch of this computer ends elsewhere. */
  mark: wordsOrNone,
  /** The mark that the question named still holds, and nothing else is told. */
  unchanged: z.boolean().optional(),
  staged: orElse(z.number(), 0),
  unstaged: orElse(z.number(), 0),
  untracked: orElse(z.number(), 0),
  files: z.array(GitFileStatus),
  /** Those of this computer. */
  branches: listOfWords,
  remotes: listOfWords,
  default_branch: anything,
  /** A merge has begun, and waits for its commit. */
  merging: z.boolean().optional(),
  /** Git is putting the commits of this branch elsewhere, and waits in the middle. Empty where it is none. */
  rebasing: wordsOrNone,
  /** Whether a switch of branches, and a push of a named one, can be bound to a commit. */
  branch_preconditions: z.boolean().optional(),
  named_push: z.boolean().optional(),
}))
export type GitStatus = z.infer<typeof GitStatus>

export const GitCommit = record(() => ({
  id: words,
  short: words,
  parents: listOfWords,
  author: record(() => ({ name: words.default(''), email: words.default('') })).default({ name: '', email: '' }),
  timestamp: words.default(''),
  /** As git decorates a commit. */
  refs: listOfWords,
  subject: words.default(''),
}))
export type GitCommit = z.infer<typeof GitCommit>

const scope = { thread_id: wordsOrNone }

/** The state that the person saw. Where it is another by now, nothing is done: 409 `git_state_changed`. */
export const GitExpectation = late(() =>
  z.object({
    head: wordsOrNone,
    index: words.optional(),
    revision: words.optional(),
    /** The `rev` of each path. */
    files: z.record(z.string(), z.string()).optional(),
  }),
)
export type GitExpectation = z.infer<typeof GitExpectation>

const expect = GitExpectation.optional()

/** Paths, or everything. */
const chosen = late(() => z.object({ paths: z.array(words).optional(), all: z.literal(true).optional(), expect }))

const GitDone = record(() => ({ ok: z.literal(true), output: wordsOrEmpty, current: GitStatus }))

export const gitLines = {
  /** `unless`: the mark of what is known already. */
  'GET /v1/git': { query: { unless: wordsOrNone, ...scope }, answer: GitStatus },
  'GET /v1/git/graph': {
    query: { limit: countOrNone, ...scope },
    answer: record(() => ({ commits: z.array(GitCommit), truncated: z.boolean().default(false) })),
  },
  'POST /v1/git/stage': { query: scope, body: chosen, answer: GitDone },
  'POST /v1/git/unstage': { query: scope, body: chosen, answer: GitDone },
  /** Takes the files back to how the index has them. */
  'POST /v1/git/discard': { query: scope, body: chosen, answer: GitDone },
  'POST /v1/git/commit': {
    query: scope,
    body: late(() => z.object({ message: words, expect })),
    answer: GitDone,
  },
  'POST /v1/git/branch': {
    query: scope,
    body: late(() => z.object({ name: words, create: z.boolean(), expect })),
    answer: GitDone,
  },
  /** Pushes a branch to the one of the same name, and to no other. */
  'POST /v1/git/push': {
    query: scope,
    body: late(() =>
      z.object({ branch: words.optional(), remote: words.optional(), set_upstream: z.boolean().optional(), expect }),
    ),
    answer: GitDone,
  },
} satisfies Lines

/** A folder in which a branch of the repository is checked out. */
export const EngineWorktree = record(() => ({
  path: words,
  branch: words.nullable(),
  /** The branch that git is rebasing there: meanwhile none is checked out. */
  rebasing: wordsOrNone,
  head: words.nullable(),
  main: z.boolean(),
  /** Made by this application. */
  managed: z.boolean(),
  locked: z.boolean(),
  prunable: z.boolean(),
}))
export type EngineWorktree = z.infer<typeof EngineWorktree>

export const worktreeLines = {
  'GET /v1/worktrees': {
    query: scope,
    answer: record(() => ({ repository: words, worktrees: z.array(EngineWorktree) })),
  },
  'POST /v1/worktrees': {
    query: scope,
    body: late(() => z.object({ branch: words, base: words.optional() })),
    answer: record(() => ({ path: words, branch: words, base: words, head: words, repository: words })),
  },
  /** What would go with such a folder though nobody else has it. Not what tools make anew, such as installed packages. */
  'GET /v1/worktrees/ignored': {
    query: { path: words, ...scope },
    answer: record(() => ({ files: listOfWords })),
  },
  /**
   * The branch stays. 409 `worktree_dirty` with the files that would be lost, `worktree_ignored` with those that git ignores
   * and `ignored` doesn't name, `worktree_busy` with who works there.
   */
  'POST /v1/worktrees/remove': {
    query: scope,
    body: late(() => z.object({ path: words, ignored: z.array(words).optional() })),
    answer: record(() => ({ ok: z.literal(true), path: words, branch: words.nullable() })),
  },
} satisfies Lines

/** What one call of the agent has done to the files. */
export const CallChanges = record(() => ({
  state: z.enum(['captured', 'pending', 'unavailable']),
  /** `call_not_bounded`: others wrote there too, or there was too much to compare. */
  reason: wordsOrNull,
  files: z.array(
    record(() => ({
      path: someWords,
      /** 'added', 'modified' or 'deleted'. */
      change: wordsOrNull,
      added: orNull(z.number()),
      removed: orNull(z.number()),
      /** SHA-256 of the file as the call left it. */
      revision: wordsOrNull,
      /** By it the file can go back to what it was before. */
      restore_snapshot_id: wordsOrNull,
      diff: wordsOrNull,
      diff_truncated: orNull(z.boolean()),
    })),
  ),
  truncated: orNull(z.boolean()),
}))
export type CallChanges = z.infer<typeof CallChanges>

export const changeLines = {
  /** The changes of one file, also of one that git doesn't follow. */
  'GET /v1/diff': {
    query: { path: words, base: wordsOrNone, ignore_whitespace: z.boolean().nullish(), ...scope },
    answer: record(() => ({
      diff: words,
      untracked: orNull(z.boolean()),
      truncated: orNull(z.boolean()),
    })),
  },
  'GET /v1/threads/{id}/turns/{turn}/calls/{call}/changes': { query: { limit: countOrNone }, answer: CallChanges },
  /** 409 when the file is no longer what the call left. */
  'POST /v1/threads/{id}/file-revert': {
    /** `expected_hash`: "sha256:" and the revision, or "absent". */
    body: late(() => z.object({ path: words, snapshot_id: words, expected_hash: words })),
    /** Where a file can be found that is gone now. */
    answer: record(() => ({ kept: wordsOrNull })),
  },
} satisfies Lines

export const receiptLines = {
  /** What the agent has done, in Markdown. */
  'GET /v1/threads/{id}/receipt': { query: { format: words }, answer: anything },
  'GET /v1/threads/{id}/turns/{turn}/receipt': { query: { format: words }, answer: anything },
} satisfies Lines
