/*
 * Pins down how changes are merged, listed and named, using small hand-made patches and no Engine.
 * Each group builds plain inputs with a helper, runs them through the pure functions of the review
 * and compares the outcome. Counts, patches and identity are checked together, since the list
 * decides from them whether a file can be shown as it came or has to be read. Nothing is shared
 * between the tests but the builders.
 */
import { describe, expect, test } from 'vitest'
import type { CallChanges } from '#core/engine/git.ts'
import { GitStatus } from '#core/engine/git.ts'
import { chooseReviewBase, reviewBaseCandidates } from './base.ts'
import { mergeCallChanges, withAgentChanges } from './calls.ts'
import { workspaceChangeSource, withStatus } from './folder.ts'
import { changeSignature } from './signature.ts'

/**
 * One line replaced by another, so a whole patch counts one added and one removed, the same as the
 * defaults of the builders below.
 */
const patch = (was: string, is: string) => `@@ -1,1 +1,1 @@\n-${was}\n+${is}`

const call = (...files: [path: string, diff: string | null, more?: object][]): CallChanges => ({
  ...{ state: 'captured', reason: null, truncated: false },
  files: files.map(([path, diff, more]) => ({
    ...{ path, change: 'modified', added: 1, removed: 1, revision: null, restore_snapshot_id: null },
    ...{ diff, diff_truncated: false, ...more },
  })),
})

/** A file as "path +added −removed", with how many patches show it. */
const told = (calls: CallChanges[]) =>
  mergeCallChanges(calls).map(
    ({ path, added, removed, patches }) => `${path} +${added} −${removed} in ${patches?.length}`,
  )

describe('the calls of a conversation', () => {
  // Patches are joined only when every call brought one and each starts where the last one ended.
  // Otherwise they stay apart and the counts are summed: the third row removes 1+1+1 = 3, but its
  // single unknown `added` turns that whole sum into null.
  test.each([
    [
      'two that follow one another are one change',
      [call(['a', patch('1', '2')]), call(['a', patch('2', '3')])],
      'a +1 −1 in 1',
    ],
    [
      'what was undone is none',
      [call(['a', patch('1', '2')], ['b', patch('x', 'y')]), call(['a', patch('2', '1')])],
      'b +1 −1 in 1',
    ],
    [
      'one that nobody saw leaves the others apart',
      [call(['a', patch('1', '2')]), call(['a', null, { added: null }]), call(['a', patch('3', '4')])],
      'a +null −3 in 2',
    ],
    [
      'between them, somebody else has written',
      [call(['a', patch('1', '2')]), call(['a', patch('x', '3')])],
      'a +2 −2 in 2',
    ],
  ])('%s', (_, calls, expected) => {
    expect(told(calls)).toEqual([expected])
  })

  test('those of its agents stand with its own, to be read in the folder', () => {
    const own = mergeCallChanges([call(['a', patch('1', '2')], ['b', patch('1', '2')])])
    const worker = (cloud: boolean, path: string) => ({ cloud, changes: [{ path, added: 3, removed: 0 }] })
    // The very same array has to come back when no agent adds anything, so `toBe` and not
    // `toEqual`. Changes of a cloud agent are not in this folder and are passed over.
    expect(withAgentChanges(own, [worker(true, 'far')])).toBe(own)
    // `b` was changed by both, so neither count holds and it becomes null; `c` is the worker's
    // alone and keeps its 3. Both lose their patches, which gives the undefined lengths.
    const all = withAgentChanges(own, [worker(false, 'b'), worker(false, 'c')])
    expect(all.map(({ path, added, patches }) => [path, added, patches?.length])).toEqual([
      ['a', 1, 1],
      ['b', null, undefined],
      ['c', 3, undefined],
    ])
  })
})

describe('a folder', () => {
  const entry = (path: string, patch: string | null, revision: string | null = 'r') => ({
    ...{ path, added: 1, removed: 1, patch, revision },
  })
  // With `truncated: true` each patch is checked against the counts of its entry. With false, none
  // would be taken for cut.
  const changes = (...files: ReturnType<typeof entry>[]) => ({ files, truncated: true, repo: true })

  test('only files whose own patch is missing or cut have to be read', () => {
    // The patch of `cut` has the removed line but not the added one: 0 against the 1 that its
    // entry counts.
    const { files } = workspaceChangeSource(
      changes(entry('whole', patch('1', '2')), entry('cut', '@@ -1,1 +1,1 @@\n-1'), entry('without', null)),
      () => {},
    )
    expect(files.map(({ truncated }) => truncated)).toEqual([false, true, true])
  })

  test('a file is the same however much of its patch came along', () => {
    // With a revision, only path and revision go into the signature.
    const signatures = [patch('1', '2'), null].map((patch) =>
      changeSignature(workspaceChangeSource(changes(entry('a', patch)), () => {}).files[0]!),
    )
    expect(signatures[0]).toBe(signatures[1])
    expect(changeSignature(workspaceChangeSource(changes(entry('a', null, 'other')), () => {}).files[0]!)).not.toBe(
      signatures[0],
    )
  })

  test('git tells what happened to each, and of files that the list leaves out', () => {
    const status = GitStatus.parse({
      git_repo: true,
      files: [
        { path: 'a', status: 'renamed', old_path: 'old' },
        { path: 'new', status: 'untracked', rev: 'c-1' },
      ],
    })
    const { files } = workspaceChangeSource(changes(entry('a', null)), () => {})
    // `a` takes its status and old name from git's row. The row of `new` matches no listed file,
    // so it is appended, without patches.
    expect(withStatus(files, status, true)).toMatchObject([
      { path: 'a', status: 'renamed', oldPath: 'old' },
      { path: 'new', status: 'untracked', patches: null },
    ])
    expect(withStatus(files, status, false)).toHaveLength(1)
  })

  test('what the branch has renamed, and git’s status no longer knows of, keeps its old name', () => {
    // Git quotes a name with a tab in it, so the patch holds a backslash and a `t` where the
    // result must have a real tab. The old name is read even though the patch itself is dropped as
    // cut.
    const moved = 'diff --git "a/a\\tb.txt" b/b.txt\nsimilarity index 100%\nrename from "a\\tb.txt"\nrename to b.txt\n'
    const { files } = workspaceChangeSource(changes(entry('b.txt', moved)), () => {})
    expect(files[0]!.oldPath).toBe('a\tb.txt')
  })
})

test.each([
  ['the repository’s own', { branch: 'work', default_branch: 'trunk' }, null, 'trunk'],
  ['the usual names, in their order', { branch: 'work' }, null, 'main'],
  ['none on the base itself', { branch: 'main' }, null, null],
  ['what the person has chosen', { branch: 'work' }, 'other', 'other'],
  ['not what is checked out', { branch: 'other' }, 'other', 'main'],
])('the base of a branch: %s', (_, facts, selected, base) => {
  // `master` stands before `main` here on purpose: the order of the usual names decides, not that
  // of the branches. `trunk` is not among them and is still chosen.
  const status = { branches: ['other', 'master', 'main', 'work'], default_branch: undefined, ...facts }
  const all = { selectedBase: selected, status, mainWorktreeBranch: null }
  expect(chooseReviewBase(all)).toBe(base)
  expect(reviewBaseCandidates(all)).not.toContain(facts.branch)
})
