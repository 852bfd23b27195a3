/*
 * Checks how a folder's status and changes are read, kept and replaced. The first tests cover
 * splitting a diff and making an entry for a new file; the last covers the trust rule. Those
 * between drive createWorkspaceStatus against a fake host whose answers depend on the request
 * line. Reading starts in setScope or look without being awaited, so a test must call fake.wait()
 * before it expects new state. What is checked before that wait is what the store shows while
 * loading.
 */
import { expect, test } from 'vitest'
import type { RequestResult } from '#core/records/requests.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { newFileEntry, splitDiffByFile } from './diff.ts'
import { isUntrusted } from './untrusted.ts'
import { createWorkspaceStatus } from './workspace.ts'

const piece = (a: string, b: string, names: string) => `diff --git a/${a} b/${b}\n${names}\n@@ -1 +1 @@\n-x\n`

test('a diff falls into its files, by their new names', () => {
  const changed = piece('a b.ts', 'a b.ts', '--- a/a b.ts\n+++ b/a b.ts')
  // '+++ /dev/null' names no file, so the path must come from the 'diff --git' header.
  const deleted = piece('old.ts', 'old.ts', 'deleted file mode 100644\n--- a/old.ts\n+++ /dev/null')
  const moved = piece('x.ts', 'y.ts', 'similarity index 90%\n--- a/x.ts\n+++ b/y.ts')
  // The header holds only bare quotes, so the path has to come from the '+++' line: the tab at its
  // end is dropped, the escapes are undone and 'b/' is cut off.
  const quoted = piece('"', '"', '--- "a/say \\"hi\\"\\n"\t\n+++ "b/say \\"hi\\"\\n"\t')
  // Maps are compared by key, so the order of the entries here needn't be that of the diff.
  expect(splitDiffByFile(changed + deleted + moved + quoted)).toEqual(
    new Map([
      ['say "hi"\n', quoted],
      ['a b.ts', changed],
      ['old.ts', deleted],
      ['y.ts', moved],
    ]),
  )
  expect(splitDiffByFile('')).toEqual(new Map())
})

test('a file that git doesn’t know is all new', () => {
  // Splitting 'a\nb\n' gives three parts, of which the empty last one is no line; that leaves 2.
  expect(newFileEntry('f', 'a\nb\n')).toMatchObject({ added: 2, patch: '@@ -0,0 +1,2 @@\n+a\n+b' })
  expect(newFileEntry('f', '')).toMatchObject({ added: 0, patch: null })
})

type Answer = (line: string) => RequestResult | Promise<RequestResult>

/**
 * Starts from a scope with no folder, so setScope counts as a move and reads both status and
 * changes. `now` reads the store afresh at each call.
 */
async function open(answer: Answer) {
  const fake = createFakeHost((_, line) => answer(line))
  const workspace = createWorkspaceStatus(fake.host)
  workspace.setScope({ folder: '/work', threadId: null, ready: true })
  await fake.wait()
  return { fake, workspace, now: workspace.store.getState }
}

/**
 * `deleted` is deliberately no number; the entry must come out with `removed` null.
 */
const files = (...paths: string[]) => ({ files: paths.map((path) => ({ path, added: 1, deleted: 'x' })) })
const status = ok({ workspace_trusted: false, branch: 'main', git_repo: true })

test('changes are those that git compares, and new files, also more than are read', async () => {
  // 'known.ts' is in the diff already and 'dir/' is a folder, so both are skipped. Of the 51
  // others 50 are read and one is only listed, which makes 1 + 51 = 52 entries and sets
  // `truncated`.
  const untracked = ['known.ts', 'dir/', ...Array.from({ length: 51 }, (_, at) => `${at}.txt`)]
  const { now, fake } = await open((line) => {
    if (line.includes('/diff')) return ok({ ...files('known.ts'), diff: '', git_repo: true })
    if (line.includes('/changes')) return ok({ files: untracked.map((path) => ({ path, status: 'untracked' })) })
    // Content that was cut short can't be counted, so `added` is null. For base64 below it is 0,
    // since there are no lines to add.
    if (line.includes('path=0.txt')) return ok({ content: 'x', truncated: true })
    if (line.includes('path=2.txt')) return ok({ content: 'eA==', encoding: 'base64' })
    return line.includes('/read') ? ok({ content: 'a\n' }) : status
  })
  const { changes, info } = now()
  expect(info).toEqual({ folder: null, trusted: false, branch: 'main', repo: true, missing: false })
  expect([changes!.files.length, changes!.truncated]).toEqual([52, true])
  expect(fake.asked('/read')).toHaveLength(50)
  expect(changes!.files.slice(0, 4)).toMatchObject([
    { path: 'known.ts', added: 1, removed: null },
    { path: '0.txt', added: null, patch: null },
    { path: '1.txt', added: 1, removed: 0 },
    { path: '2.txt', added: 0, patch: null },
  ])
  expect(fake.sent.every(({ expectedWorkspace }) => expectedWorkspace === '/work')).toBe(true)
})

test('a folder without git has no changes; an Engine that is away leaves those that are shown', async () => {
  let diff = refusal(404)
  const { now, workspace, fake } = await open((line) => (line.includes('/diff') ? diff : ok({ git_repo: false })))
  // After the 404 the status is asked, and its `git_repo: false` gives an empty list instead of
  // null. New files are never asked for.
  expect([now().changes, fake.asked('/v1/changes').length]).toEqual([{ files: [], truncated: false, repo: false }, 0])
  const look = async (answer: RequestResult) => {
    diff = answer
    workspace.look()
    await fake.wait()
    return now().changes
  }
  const known = await look(ok({ ...files('a'), git_repo: false }))
  // An equal answer must keep the same object, because whoever draws the files begins anew with
  // another one.
  expect(await look(ok({ ...files('a'), git_repo: false })), 'the same, not equal').toBe(known)
  expect(await look(refusal(503))).toBe(known)
  // Only `ready` changes here, so the store is left alone. With another folder, below, it is
  // emptied at once, and nothing is read since the Engine can't be asked.
  workspace.setScope({ folder: '/work', threadId: null, ready: false })
  expect(now().changes).toBe(known)
  workspace.setScope({ folder: '/other', threadId: null, ready: false })
  expect(now()).toEqual({ info: null, changes: null, changesRead: 0 })
})

test('a folder that is gone says so, until it is back', async () => {
  let answer = refusal(410)
  const { now, workspace, fake } = await open(() => answer)
  expect(now().info?.missing).toBe(true)
  // The fake host looks at `answer` on each request, so this holds from the next look on.
  answer = status
  workspace.look()
  await fake.wait()
  expect(now().info).toMatchObject({ missing: false, branch: 'main' })
})

test('trusting is asked once, and overtakes what was being read', async () => {
  let late: (answer: RequestResult) => void = () => {}
  let trusted = false
  const { now, workspace, fake } = await open((line) => {
    if (line.startsWith('POST')) {
      trusted = true
      return ok({ workspace_trusted: true })
    }
    return line.includes('/status') ? ok({ workspace_trusted: trusted }) : refusal(400)
  })
  const answers = fake.answers
  // Holds the status answer back, so that a reading begun before the trust can end after it.
  fake.answers = (request, line) =>
    line.includes('/status') ? new Promise((done) => (late = done)) : answers(request, line)
  workspace.look()
  await fake.wait()
  const answerLate = late
  // trust reads the status again before it resolves, so with the held answers still in place it
  // would never finish.
  fake.answers = answers
  // The first call marks itself as under way before it first waits, so the second returns false
  // without a request.
  const [first, second] = [workspace.trust(true), workspace.trust(true)]
  expect([await second, await first, now().info?.trusted]).toEqual([false, true, true])
  // trust has begun newer status readings since, so this old false must be dropped.
  answerLate(ok({ workspace_trusted: false }))
  await fake.wait()
  expect([now().info?.trusted, fake.asked('POST').length]).toEqual([true, 1])
})

test('trusting a folder that the window has left changes nothing', async () => {
  const { now, workspace } = await open((line) => (line.startsWith('POST') ? ok({ workspace_trusted: true }) : status))
  const done = workspace.trust(true)
  // Runs while trust is still at its first await. The call then finds its scope gone and answers
  // false before it posts anything.
  workspace.setScope({ folder: '/other', threadId: null, ready: false })
  expect([await done, now().info]).toEqual([false, null])
})

test('knows the window’s own folder while a conversation elsewhere is open', async () => {
  const { fake, now, workspace } = await open((line) => {
    // With this capability the reads for a conversation carry its `thread_id`, by which the fake
    // tells the two folders apart.
    if (line.includes('/runtime/info')) return ok({ capabilities: { thread_scoped_reads: true } })
    const isElsewhere = line.includes('thread_id=')
    return ok({ workspace: isElsewhere ? '/else' : '/work', workspace_trusted: isElsewhere })
  })
  workspace.setScope({ folder: '/work', threadId: 't', ready: true })
  // The conversation's checkout isn't known yet, so `info` starts empty, while setScope has kept
  // what was known of '/work' for ofFolder.
  expect([now().info, workspace.ofFolder()?.trusted]).toEqual([null, false])
  await fake.wait()
  expect([now().info, workspace.ofFolder()]).toMatchObject([
    { folder: '/else', trusted: true },
    { folder: '/work', trusted: false },
  ])
})

test('what is known of a checkout stays while one goes between conversations there, and is read anew', async () => {
  const { fake, now, workspace } = await open((line) => {
    if (line.includes('/diff')) return ok({ ...files('a'), git_repo: true })
    return line.includes('/changes') ? ok({ files: [] }) : status
  })
  const go = (threadId: string, checkout: string | null) =>
    workspace.setScope({ folder: '/work', threadId, ready: true, checkout })
  go('a', '/work')
  await fake.wait()
  const { info, changes } = now()
  const asked = fake.asked('/diff').length
  // Same checkout, other conversation: the kept state shows at once, before any waiting, and
  // exactly one more diff is read behind it.
  go('b', '/work')
  expect([now().info, now().changes]).toEqual([info, changes])
  await fake.wait()
  expect(fake.asked('/diff')).toHaveLength(asked + 1)
  // Nothing was kept for this copy, so it starts empty. '/work' stays kept meanwhile, because the
  // window's folder is the same.
  go('c', '/work/copy')
  expect(now().changes).toBeNull()
  await fake.wait()
  go('a', '/work')
  expect([now().info, now().changes]).toEqual([info, changes])
  // A checkout that isn't known must not borrow what another conversation showed.
  go('d', null)
  expect(now().changes).toBeNull()
})

// A folder that the Engine names is compared with the scratch folder, and `homeFolder` is then
// ignored, as in the third case. It decides only when the folder is null.
test.each([
  ['a project', '/work', {}, true],
  ['the scratch folder, in a window on a project', '/scratch', {}, false],
  ['a project, in a window on the scratch folder', '/work', { homeFolder: true }, true],
  ['whatever the window shows', null, {}, true],
  ['whatever the window shows, which is the scratch folder', null, { homeFolder: true }, false],
])('whether trust is missing: %s', (_, folder, host, isMissing) => {
  const info = { folder, branch: null, repo: false, missing: false }
  const state = { scratchFolder: '/scratch', ...host }
  expect(isUntrusted({ ...info, trusted: false }, state)).toBe(isMissing)
  expect(isUntrusted({ ...info, trusted: true }, state)).toBe(false)
})
