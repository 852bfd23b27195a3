/*
 * Covers what a person sees when a tool asks for permission: the kind of question, the files and
 * the diff, whether a path leaves the workspace, which answers and rules are offered, and how a
 * decision reads afterwards. The path helpers are called directly with plain input, while the
 * views are built from an approval and the state of a story. What is offered depends on that
 * state, so several tests ask the same question before and after it changes. The expected headings
 * and captions are literal English texts.
 */
import { describe, expect, test } from 'vitest'
import { approvalDiff, approvalFiles, isOutsideWorkspace } from './approvalPaths.ts'
import {
  approvalCategory,
  approvalStatusText,
  approvalView,
  autoReviewBlockViews,
  rulePreview,
} from './approvalView.ts'
import { newThreadApproval } from './approvals.ts'
import { ann, ben, createStory } from './testing/story.ts'
import type { ThreadApproval } from './types.ts'

// The input may be anything, even a bare text as in the last row, and a category has to come out
// all the same.
test.each([
  ['bash', { action: 'run' }, 'command'],
  ['run_tests', {}, 'command'],
  ['File', { action: 'patch' }, 'file'],
  ['NotebookEdit', {}, 'file'],
  ['web.run', {}, 'web'],
  ['agents/start', {}, 'agent'],
  // What other programs call their tools says nothing about them.
  ['mcp_credit_pay', {}, 'app'],
  ['mcp_files_write', {}, 'app'],
  ['open_door', 'no record', 'other'],
])('%s %j is a question about: %s', (name, input, category) => expect(approvalCategory(name, input)).toBe(category))

describe('A path lies outside the folder', () => {
  // "a/../../b" enters `a`, leaves it, then finds nothing more to leave, so it escapes.
  // "/repo-other/a" shows why both sides are compared with a slash at the end: without it "/repo"
  // would be a prefix. Without a folder a relative path still counts as inside, an absolute one as
  // outside. Capitals matter from the root, but not on drives and network folders.
  test.each<[path: string, folder: string | null, outside: boolean]>([
    ['', '/repo', false],
    ['a/../b', '/repo', false],
    ['a/../../b', '/repo', true],
    ['..', null, true],
    ['a.ts', null, false],
    ['/repo/a', null, true],
    ['/repo', '/repo/', false],
    ['/repo/./a', '/repo', false],
    ['/repo/../etc', '/repo', true],
    ['/repo-other/a', '/repo', true],
    ['/Repo/a', '/repo', true],
    ['/any', '/', false],
    ['~/a', '/repo', true],
    ['~a', '/repo', false],
    ['c:\\Repo\\a', 'C:\\repo', false],
    ['C:/repo/../x', 'C:\\repo', true],
    ['c:a', 'C:\\repo', true],
    ['D:\\repo\\a', 'C:\\repo', true],
    ['/repo/a', 'C:\\repo', true],
    ['\\\\Server\\share\\a', '//server/share', false],
    ['//server/other', '//server/share', true],
  ])('%s of %s: %s', (path, folder, outside) => expect(isOutsideWorkspace(path, folder)).toBe(outside))
})

/**
 * Full of traps for a reader of patches. "--- a remark" stands inside a hunk and removes a line
 * that begins with two dashes, so it's no header. A tab ends the path, "/dev/null" is no file, and
 * one name has a space. The third hunk announces nine lines but brings one, and the last file has
 * no hunk at all.
 */
const patch = `diff --git a/one.sql b/one.sql
--- a/one.sql\t2026
+++ b/one.sql
@@ -1,3 +1,2 @@
--- a remark
 x
-y
+z
diff --git a/gone.ts b/gone.ts
--- a/gone.ts
+++ /dev/null
@@ -1 +0,0 @@
-x
--- /dev/null
+++ b/new name.ts
@@ -0,0 +1,9 @@
+x
--- a/last.ts
+++ b/last.ts`

describe('The files that a call changes', () => {
  // In the first row " a " and "a" become one after trimming, and the patch isn't read because the
  // call names its files itself. A `replace` that is text and not a list names no files.
  test.each<[input: object, files: string[]]>([
    [{ path: ' a ', file_path: 'a', target_file: 'b', patch }, ['a', 'b']],
    [{ patch }, ['one.sql', 'gone.ts', 'new name.ts', 'last.ts']],
    [{ input: '*** Begin Patch\r\n*** Update File: a b.ts\r\n*** Move to: c.ts\r\n+x' }, ['a b.ts', 'c.ts']],
    [{ changes: [{ path: 'a' }, null, { path: ' ' }, { path: 'b' }] }, ['a', 'b']],
    [{ replace: 'text', path: 'a' }, ['a']],
  ])('%j', (input, files) => expect(approvalFiles({ ...input })).toEqual(files))
})

// A blank patch is passed over for the next field. An empty new text still counts as given and
// leaves a lone "+ ", but an old text without any new one falls back to the content.
test.each<[input: object, diff: string | null]>([
  [{ patch: ' ', diff: 'd', content: 'c' }, 'd'],
  [{ replace: [{ path: 'a', content: 'x\ny' }, { path: 'b' }] }, '+++ a\n+ x\n+ y\n+++ b'],
  [{ old_string: 'x', new_string: '' }, '--- a.ts\n+++ a.ts\n- x\n+ '],
  [{ search: 'x', content: 'c' }, 'c'],
  [{}, null],
])('The change in %j reads as a patch', (input, diff) => expect(approvalDiff({ ...input }, 'a.ts')).toBe(diff))

/**
 * `fields` comes last, so a case may replace the id, the turn or the tool as well.
 */
const approvalOf = (toolName: string, fields: Partial<ThreadApproval> = {}) =>
  newThreadApproval({ id: 'a1', turnId: 'turn_1', toolName, ...fields })
const npmTest = { tool: 'exec_shell', command: 'npm test' }

test('A rule can be kept for this repository, and nowhere else', () => {
  const story = createStory()
  const state = story.hydrate({ thread: { id: 'thr_1', workspace: '/home/ann/otters/' } })
  const seen = (approval: ThreadApproval, where = state) => approvalView(where, approval)
  const rules = { standingRuleCandidates: [npmTest, { tool: 'edit_file', path: 'a.ts' }] }

  // The candidate isn't marked as exact, hence the star after "npm test". The workspace's name is
  // found in spite of the slash at its end.
  expect(seen(approvalOf('exec_shell', { ...rules, input: { command: 'npm test' } }))).toMatchObject({
    ...{ canSaveRule: true, rulePreview: 'npm test *, a.ts', ruleBlock: null, workspaceName: 'otters' },
    ...{ command: 'npm test', answerable: true, options: ['allow', 'allow_conversation', 'deny'] },
  })
  const blockOf = (approval: ThreadApproval) => seen(approval).ruleBlock
  // No candidates are given from here on, and `ruleBlock` tells why no rule can be kept. The same
  // tool gives "command" or "subagent", depending on whether an agent asks.
  expect(blockOf(approvalOf('exec_shell'))).toBe('command')
  expect(blockOf(approvalOf('exec_shell', { agentId: 'w1' }))).toBe('subagent')
  expect(blockOf(approvalOf('File', { input: { action: 'edit', path: 'a' } }))).toBe('file')
  expect(blockOf(approvalOf('web_search'))).toBe('kind')

  const elsewhere = { canSaveRule: false, ruleBlock: null }
  // The candidates are there, but the path lies outside "/home/ann/otters", so no rule can be
  // saved, and no `ruleBlock` is given for it.
  expect(seen(approvalOf('edit_file', { ...rules, input: { path: '/etc/x' } }))).toMatchObject({
    ...elsewhere,
    outsideWorkspace: true,
  })
  const shared = createStory({ conversationId: 'c1', me: 'ann' })
  const people = [ann, ben].map((person) => ({ ...person, role: 'owner' as const }))
  shared.hydrate({}, { people })
  // With two owners in a shared conversation, "allow_conversation" is gone too; what remains is a
  // single yes or no.
  expect(seen(approvalOf('exec_shell', rules), shared.state)).toMatchObject({
    ...elsewhere,
    approvers: 'for Ann or Ben',
    options: ['allow', 'deny'],
  })
})

test('Nobody is asked about what they can’t see', () => {
  const { state } = createStory()
  const input = { to: 'ben', amount: 5 }
  expect(approvalView(state, approvalOf('mcp_bank_pay', { input }))).toMatchObject({ category: 'app', input })
  const script = { script: 'rm -r .' }
  // The call has no `command`, only a `script`. The view then hands over the raw input, or the
  // person would decide without seeing it.
  expect(approvalView(state, approvalOf('exec_shell', { input: script }))).toMatchObject({
    command: null,
    input: script,
  })
  // Once the command itself is shown, the input isn't repeated.
  expect(approvalView(state, approvalOf('exec_shell', { input: { command: 'ls' } }))).not.toHaveProperty('input')
})

test('Another company’s search is a question of its own, where the Engine can hear the choice', () => {
  const story = createStory()
  const request = (version: number) => ({
    third_party_search: { version, providers: [{ id: 'otter', label: 'Otter' }] },
  })
  const asked = (version = 1) =>
    approvalView(story.state, approvalOf('web_search', { approvalKind: 'third_party_search', input: request(version) }))
  // Until the Engine has said that it supports the choice, the same request reads as an ordinary
  // web question.
  expect(asked()).toMatchObject({ heading: 'Open a web page?' })
  story.act({ type: 'search_consent', supported: true })
  expect(asked()).toMatchObject({
    heading: 'Third-party web search',
    options: ['allow', 'deny'],
    searchConsent: { selected: 'any', providers: [{ id: 'any' }, { id: 'otter' }] },
  })
  // Support alone isn't enough: a request of version 2 gets no choice of providers.
  expect(asked(2)).not.toHaveProperty('searchConsent')
})

// `remember` without a scope reads as "this session". A question closed with `refused` says that
// somebody else was first, and names them if known.
test.each<[fields: Partial<ThreadApproval>, text: string | null]>([
  [{ state: 'waiting' }, null],
  [{ state: 'allowed' }, 'Allowed · once · '],
  [{ state: 'allowed', remember: true, decidedBy: ann }, 'Allowed by Ann · this session · '],
  [{ state: 'allowed', remember: true, rememberScope: 'workspace' }, 'Allowed · always in repo · '],
  [{ state: 'denied', decidedBy: ann }, 'Not allowed by Ann · '],
  [{ state: 'timed_out' }, 'Not answered in time'],
  [{ state: 'closed', refused: true }, 'Already answered'],
  [{ state: 'closed', refused: true, refusedBy: ben }, 'Already answered by Ben'],
])('%j reads: %s', (fields, text) => expect(approvalStatusText(approvalOf('run', fields))).toBe(text))

test('The owner lets through what the reviewer stopped, once', () => {
  const story = createStory()
  const block = { receipt_id: '', call_digest: 'd1', tool_id: 't1', tool_name: 'run', gate: '', verdict: '' }
  const known = { ...block, action_summary: '', reason: '', approved: false, approvable: true }
  // Both blocks share the digest "d1" and differ only in `approved`; the one already let through
  // can't be approved again, not even by the owner.
  story.act({ type: 'auto_review.blocks', blocks: [known, { ...known, approved: true }] })
  const seen = (isOwner: boolean) => autoReviewBlockViews(story.state, isOwner)
  expect(seen(true)).toMatchObject([{ target: 'd1', canApprove: true, approving: false }, { canApprove: false }])
  expect(seen(false)[0]).toMatchObject({ canApprove: false })
  // The target is the call's digest, the same value that the view gives as `target`.
  story.act({ type: 'auto_review.approving', target: 'd1' })
  expect(seen(true)[0]).toMatchObject({ approving: true })
  // Two calls on an unchanged state have to return the same object, not merely an equal one.
  expect(seen(true)[0]).toBe(seen(true)[0])
})

test('A rule is read as exactly as it holds', () => {
  expect(rulePreview([])).toBeNull()
  // An exact command loses the star, and a rule with neither command nor path is read by its
  // tool's name.
  expect(rulePreview([{ ...npmTest, command_exact: true }, { tool: 'fetch_url' }])).toBe('npm test, fetch_url')
})
