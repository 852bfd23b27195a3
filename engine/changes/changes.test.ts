/*
 * Runs commands and edits in a folder of a test stage and checks what is kept of each call: the
 * files it changed, their diffs and hashes, and the old contents by which they can be taken back.
 * Each test gets a new stage in `at`, and many first fill it with `committed`, whose two small
 * files explain the line counts they expect. Reverts, rewinds and receipts are asked for by their
 * routes, as a client would. Only the test about waiting builds its own `createChanges`, with a
 * snapshot and a clock that it controls.
 */
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { listMade } from '#engine/artifacts/made.ts'
import { openAsks } from '#engine/threads/asks.ts'
import { loadThread, saveThread } from '#engine/threads/threads.ts'
import { ruleFile, ruleHeading } from '#engine/workspace/ruleFile.ts'
import { createChanges } from './changes.ts'
import { createCopies } from './copies.ts'
import { loadCall, makeRoom } from './records.ts'
import { createTestStage, type Stage } from './stage.ts'

let at: Stage
beforeEach(async () => {
  at = await createTestStage()
})
afterEach(() => at.remove())

/**
 * The counts expected below rest on these contents: two lines in `a.txt`, one in `b.txt`. As git
 * ignores the folder `made/`, a command can create it as a signal without its showing up among the
 * changes.
 */
const committed = async () => {
  at.write('a.txt', 'one\ntwo\n')
  at.write('b.txt', 'b\n')
  at.write('.gitignore', 'made/\n')
  await at.git('init', '--quiet')
  await at.git('add', '.')
  await at.git('commit', '--quiet', '-m', 'First')
}

describe.each(['a repository', 'a folder of a repository', 'a plain folder'])('in %s', (kind) => {
  beforeEach(async () => {
    if (kind === 'a repository') return committed()
    at.write('a.txt', 'one\ntwo\n')
    at.write('b.txt', 'b\n')
    if (kind === 'a plain folder') return
    // The repository is set up in `at.home`, not in the folder itself, and the files are only
    // staged: there is no commit to compare with.
    await at.git('-C', at.home, 'init', '--quiet')
    await at.git('add', '.')
  })

  it('knows what a command has changed, and takes it back file by file', async () => {
    // All this is there before the command begins, so none of it may be put down to the command.
    // `mine` must only appear as an unchanged line in the diff of `a.txt`.
    at.write('a.txt', 'mine\ntwo\n')
    at.write('mine.txt', 'not the agent’s\n')
    at.write('empty', '')
    // Looking at the folder must leave the person's index as it was, byte for byte. Only the first
    // kind has one at this place; for the others this is false and the check below is left out.
    const index = kind === 'a repository' && readFileSync(join(at.folder, '.git/index'))
    const { call, changes } = await at.run(
      "echo three >> a.txt; rm b.txt empty; printf 'n\\nm' > 'new é.txt'; touch mine.txt",
    )
    expect(changes).toMatchObject({ state: 'captured', truncated: false })
    // `mine.txt` was only touched, so it is missing here. The next line relies on the files coming
    // in the order of their paths.
    expect(changes.files).toHaveLength(4)
    const [a, b, empty, fresh] = changes.files as Record<string, unknown>[]
    expect(a).toMatchObject({ path: 'a.txt', change: 'modified', added: 1, removed: 0, revision: at.sha('a.txt') })
    expect(a!.diff).toContain('\n mine\n two\n+three\n')
    expect(b).toMatchObject({ path: 'b.txt', change: 'deleted', added: 0, removed: 1, revision: null })
    expect(fresh).toMatchObject({ path: 'new é.txt', change: 'added', added: 2, removed: 0 })
    expect(fresh!.diff).toContain('+++ b/new é.txt\n@@ -0,0 +1,2 @@\n+n\n+m\n\\ No newline')
    if (index) expect(readFileSync(join(at.folder, '.git/index')).equals(index)).toBe(true)

    // A revert names what it expects to find now: the hash that the call left, or `absent` for a
    // file that it deleted.
    const revert = (file: Record<string, unknown>) => {
      const expected_hash = file.revision ? `sha256:${file.revision}` : 'absent'
      return at.ask('POST /file-revert', { path: file.path, snapshot_id: file.restore_snapshot_id, expected_hash })
    }
    for (const file of [a, b, empty]) expect(await revert(file!)).toEqual({ status: 200, body: { kept: null } })
    // What it held stands nowhere else.
    const { kept } = (await revert(fresh!)).body
    expect(readFileSync(join(String(kept), 'new é.txt'), 'utf8')).toBe('n\nm')
    expect(readFileSync(join(at.folder, 'a.txt'), 'utf8')).toBe('mine\ntwo\n')
    expect(readFileSync(join(at.folder, 'b.txt'), 'utf8')).toBe('b\n')
    expect(existsSync(join(at.folder, 'new é.txt'))).toBe(false)
    const { signal } = new AbortController()
    const made = await listMade(at.store, { search: '', kinds: new Set(), limit: 9, signal })
    expect(made.map(({ path }) => path).sort()).toEqual(['a.txt', 'b.txt'])
    // What has gone on since stays.
    expect((await revert(a!)).status).toBe(409)
    // A revert doesn't rewrite the record, which still tells what the call did.
    expect((await at.changesOf(call)).files).toHaveLength(4)
  })
})

it.each(['a folder', 'a repository'])('knows what the first command makes in %s without any file', async (kind) => {
  if (kind === 'a repository') await at.git('init', '--quiet')
  const { changes } = await at.run('echo x > a.txt')
  expect(changes).toMatchObject({ state: 'captured', files: [{ path: 'a.txt', change: 'added', added: 1 }] })
})

it('takes the list of what is always allowed for nobody’s change', async () => {
  // `JSON.stringify` also puts the heading between the quotes that the shell needs. No
  // `.gitignore` was written here, so `made` is listed.
  const { changes } = await at.run(`mkdir .ridavuz; printf ${JSON.stringify(ruleHeading)} > ${ruleFile}; touch made`)
  expect(changes.files).toMatchObject([{ path: 'made' }])
})

it('knows a file whose name git writes between quotes', async () => {
  const name = 'say "hi"\n\u0001é.txt'
  // Has to come before `committed`, so that `git add .` takes the file in and the command changes
  // one that git already tracks.
  at.write(name, 'one\n')
  await committed()
  const { changes } = await at.run('for file in say*; do echo two >> "$file"; done')
  const [file] = changes.files as Record<string, unknown>[]
  expect(file).toMatchObject({ path: name, added: 1, diff: expect.stringContaining('+two') })
  expect(file!.restore_snapshot_id).not.toBeNull()
})

it('keeps the bytes and the rights of what is no text', async () => {
  await committed()
  // 255 is never valid in UTF-8, and 13, 10 would give away any conversion of line ends.
  const bytes = Buffer.from([0, 255, 13, 10, 0])
  writeFileSync(join(at.folder, 'run.bin'), bytes, { mode: 0o755 })
  const { changes } = await at.run('rm run.bin')
  const [file] = changes.files as Record<string, unknown>[]
  const back = { path: 'run.bin', snapshot_id: file!.restore_snapshot_id, expected_hash: 'absent' }
  expect((await at.ask('POST /file-revert', back)).status).toBe(200)
  expect(readFileSync(join(at.folder, 'run.bin')).equals(bytes)).toBe(true)
  // Only the bits for running are compared; the others are left out.
  expect(statSync(join(at.folder, 'run.bin')).mode & 0o111).toBe(0o111)
})

it('lists a large file, and no more of it', async () => {
  await committed()
  // Twelve million bytes, written after the commit, so git doesn't track the file. That it merely
  // lies there must not make it a change of the quiet command.
  at.write('large.txt', 'x\n'.repeat(6e6))
  const quiet = await at.run('true')
  expect(quiet.changes).toMatchObject({ state: 'captured', files: [] })
  const { changes } = await at.run('echo more >> large.txt')
  const large = { path: 'large.txt', diff: null, revision: null, restore_snapshot_id: null }
  expect(changes.files).toMatchObject([large])
  expect((await at.run('rm large.txt')).changes.files).toMatchObject([{ ...large, change: 'deleted' }])
})

it('runs nothing that the agent has planted while it looks', async () => {
  await committed()
  const marker = join(at.folder, 'made')
  // These are places from which git starts programs of its own accord: two settings of a nested
  // repository, and a filter that the attributes of the outer folder ask for.
  await at.run(`git init -q sub; cd sub; git -c user.name=x -c user.email=x@x commit -q --allow-empty -m x
    git config core.fsmonitor 'touch ${marker}'; git config core.pager 'touch ${marker}'; echo '* filter=x' > ../.gitattributes`)
  await at.run('git config filter.x.clean "touch made; cat"; echo x > sub/x; echo x >> a.txt')
  // What the earlier commands may have set off doesn't count. The next one calls no git itself, so
  // a new marker could only come from the comparison around it.
  rmSync(marker, { force: true })
  const { changes } = await at.run('echo y >> a.txt')
  expect(changes.files).toMatchObject([{ path: 'a.txt' }])
  expect(existsSync(marker)).toBe(false)
})

it('knows what a command has changed until it was stopped', async () => {
  await committed()
  const running = at.run('echo x >> a.txt; mkdir made; sleep 30')
  // The command makes the folder after it has written to `a.txt`, so once `made` is there, the
  // change is too. The long sleep keeps it running until it is stopped.
  while (!existsSync(join(at.folder, 'made'))) await new Promise((done) => setTimeout(done, 20))
  at.stop()
  expect((await running).changes).toMatchObject({ state: 'captured', files: [{ path: 'a.txt' }] })
})

it('knows that a call changed nothing which waited for the person until its turn was over', async () => {
  await at.store.write((sql) => saveThread(sql, { ...loadThread(sql, at.thread)!, permission_posture: 'ask' }))
  // Not awaited, as it stays open until somebody answers. The catch is attached at once because
  // stopping may make it fail.
  const waiting = at.edit('a.txt', 'x\n').catch(() => {})
  const asked = () =>
    at.store
      .read((sql) => openAsks(sql, at.thread))
      .flatMap((ask) => (ask.kind === 'approval' ? (ask.record.tool_call_id ?? []) : []))
  await vi.waitFor(() => expect(asked()).toHaveLength(1))
  const [call = ''] = asked()
  at.stop()
  await waiting
  await at.endTurn()
  // Captured without files is a definite answer: nothing was changed. It differs from
  // `unavailable`, which says that nobody knows.
  expect(await at.changesOf(call)).toEqual({ state: 'captured', files: [], truncated: false })
})

it('knows that what neither writes files nor runs in the folder has changed nothing', async () => {
  const { turn } = await at.placeOf()
  const summary = 'Run a hook after each answer'
  // For the kind `tool_call`, `hasDoneNothing` holds whatever the status is.
  const row = await turn.tool({ kind: 'tool_call', name: 'run_hook', input: {}, summary, tellsFiles: true })
  await row.allowed({ kind: 'command', summary, grantKey: 'hook', trusted: true })
  await row.end({ status: 'completed' })
  expect(await at.changesOf(row.id)).toEqual({ state: 'captured', files: [], truncated: false })
})

it('lets nobody wait for ever until it is known what the last command did', async () => {
  const clock = createTestClock()
  // The comparison of the first call stays open until `find` is called, as if the folder took very
  // long to look through.
  let find = () => {}
  const found = new Promise<void>((done) => (find = done))
  const snapshot = async () => ({
    compare: () => found.then(() => ({ files: [], truncated: false })),
    forget: async () => {},
    isFull: () => false,
  })
  const changes = createChanges({
    ...{ store: at.store, clock, workspaces: at.workspaces, snapshot, copies: createCopies(at.home), drafts: at.home },
    ...{ prepare: async () => {}, log: () => {} },
  })
  const call = (name: string) => ({ thread: at.thread, turn: at.turn, call: name, folder: at.folder })
  await changes.begin(call('first'))
  changes.end('first')
  // Not awaited yet: it waits for the first call, and only the clock below can end that. After
  // 10,000 ms, which is `patience`, `makeWay` marks the first call as too late and lets the second
  // begin.
  const second = changes.begin(call('second'))
  await clock.advance(10_000)
  await second
  find()
  await changes.settled(at.folder)
  changes.end('second')
  await changes.settled(at.folder)
  const filesOf = (name: string) => at.store.read((sql) => loadCall(sql, name))?.files
  // Null means unknown: the second may have written before the first was compared, so even an
  // empty result can't be trusted for the first. The second was compared in time and is known to
  // have changed nothing.
  expect([filesOf('first'), filesOf('second')]).toEqual([null, []])
})

describe('while others work there', () => {
  /** Runs until it is let go. `made` is a folder that git ignores. */
  async function begin(line: string) {
    const running = at.run(`mkdir made; until [ -e made/go ]; do sleep 0.02; done; ${line}`)
    // The snapshot is taken before a command runs, so once `made` exists, whatever others do falls
    // within this call.
    while (!existsSync(join(at.folder, 'made'))) await new Promise((done) => setTimeout(done, 20))
    return {
      end() {
        at.write('made/go', '')
        return running
      },
    }
  }
  beforeEach(committed)

  it('blames a command for nothing that another conversation may have done', async () => {
    const unknown = { state: 'unavailable', reason: 'call_not_bounded' }
    const other = await at.another()
    const first = await begin('echo a >> a.txt')
    // Both were at work in the same folder, and comparing it shows what changed but not by whom.
    // So neither call gets any files, not even the one that wrote them.
    expect((await other.run('echo b >> b.txt')).changes).toMatchObject(unknown)
    expect((await first.end()).changes).toMatchObject(unknown)
    expect((await at.run('echo a >> a.txt')).changes).toMatchObject({ state: 'captured', files: [{ path: 'a.txt' }] })
  })

  it('leaves what a tool has written to that tool', async () => {
    const command = await begin('echo a >> a.txt')
    // Comparing the folder around the command finds `b.txt` as well. But the tool has told what it
    // wrote, so that file is its own and the command keeps only `a.txt`.
    const edit = await at.edit('b.txt', 'edited\n')
    expect(edit.changes).toMatchObject({ state: 'captured', files: [{ path: 'b.txt', added: 1, removed: 1 }] })
    expect((await command.end()).changes).toMatchObject({ state: 'captured', files: [{ path: 'a.txt' }] })
  })
})

describe('a rewind', () => {
  it('takes back what nobody has changed since, and says what stays', async () => {
    await committed()
    await at.edit('a.txt', 'agent\n')
    // `a.txt` is now changed by two calls in a row, and the rewind must go back past both, to what
    // was committed.
    await at.run('echo again >> a.txt; echo c > c.txt; rm b.txt')
    await at.edit('d.txt', 'd\n')
    at.write('d.txt', 'the person’s\n')
    await at.endTurn()

    const { body: preview } = await at.ask(`GET /patch-undo?turn_id=${at.turn}`)
    expect(preview).toEqual({
      turn_ids: [at.turn],
      paths: ['a.txt', 'b.txt', 'c.txt'],
      summary: 'd.txt stays as it is: changed by somebody else since.',
    })
    const wanted = { turn_id: at.turn, expected_turn_ids: [at.turn], expected_paths: preview.paths, operation_key: 'k' }
    // Changed after the preview, `c.txt` can no longer be taken back, so the paths agreed to don't
    // hold any more. The whole request is refused, and `a.txt` stays untouched too.
    at.write('c.txt', 'the person’s too\n')
    expect(await at.ask('POST /patch-undo', wanted)).toMatchObject({
      status: 409,
      body: { error: { code: 'workspace_changed_since_turn' } },
    })
    expect(readFileSync(join(at.folder, 'a.txt'), 'utf8')).toBe('agent\nagain\n')

    // The same content as the command left is enough, although the file was written anew. The
    // refused attempt hasn't used up its key either.
    at.write('c.txt', 'c\n')
    const done = await at.ask('POST /patch-undo', wanted)
    expect(done.body).toMatchObject({ original_user_text: 'Go', patch_result: { files_restored: true } })
    expect(readFileSync(join(at.folder, 'a.txt'), 'utf8')).toBe('one\ntwo\n')
    expect(readFileSync(join(at.folder, 'b.txt'), 'utf8')).toBe('b\n')
    expect(existsSync(join(at.folder, 'c.txt'))).toBe(false)
    expect(readFileSync(join(at.folder, 'd.txt'), 'utf8')).toBe('the person’s\n')
    const { summary } = done.body.patch_result as { summary: string }
    // The summary ends with the folder where the replaced contents were put. It is cut out from
    // the first slash on, so no slash may come before it in the text.
    const place = summary.slice(summary.indexOf('/'))
    expect(['a.txt', 'c.txt'].map((name) => readFileSync(join(place, name), 'utf8'))).toEqual(['agent\nagain\n', 'c\n'])
    // Asked again by the same key, it was done already.
    expect((await at.ask('POST /patch-undo', wanted)).body.thread).toMatchObject({
      id: (done.body.thread as { id: string }).id,
    })
  })

  it.each([
    [
      "delete from changes; update items set status = 'interrupted'",
      'What one command changed isn’t known, and stays as it is.',
    ],
    [
      "update changes set json = json_set(json, '$.truncated', json('true'))",
      'Too many files were changed at once to know them all. The rest stays as it is.',
    ],
  ])('says when it can’t take back everything: %s', async (damage, summary) => {
    await committed()
    await at.run('echo x > a.txt')
    await at.endTurn()
    // Both states are written straight into the store. In the first case the record is gone and
    // the status isn't `failed`, so `hasDoneNothing` can't answer for the command. In the second
    // the record carries the mark that `settle` sets when a comparison was cut short.
    await at.store.write((sql) => sql.exec(damage))
    expect((await at.ask(`GET /patch-undo?turn_id=${at.turn}`)).body).toMatchObject({ summary })
  })
})

it('writes a receipt', async () => {
  await committed()
  // Replaces one line, and the command below appends another: together the two lines added and one
  // removed that the receipt gives for `a.txt`.
  await at.edit('a.txt', 'one\n2\n')
  await at.edit('new.txt', 'x\ny\n')
  // The backticks in the command make the receipt put two around it instead of one.
  await at.run('echo `date` >> a.txt; exit 3')
  const { body } = await at.ask(`GET /turns/${at.turn}/receipt`)
  // How long the command took differs from run to run, so it is replaced before comparing.
  expect(String(body).replace(/[\d.]+ s$/m, 'T s')).toBe(
    `### Files

- Changed \`a.txt\`, 2 lines added and 1 removed
- Wrote \`new.txt\`, 2 lines

### Commands

- \`\`echo \`date\` >> a.txt; exit 3\`\`, ended with exit code 3 after T s`,
  )
  // The conversation has only this one turn, so both receipts are the same.
  expect((await at.ask('GET /receipt')).body).toBe(body)
})

it('forgets with a conversation what was kept of it', async () => {
  await committed()
  // Replaces a file with content, so there is an old version to copy; without one, no folder would
  // be made for the conversation.
  await at.edit('a.txt', 'x\n')
  const copies = join(at.workspaces.changes, 'copies')
  expect(readdirSync(copies)).toEqual([at.thread])
  await at.keeper.changes.forget(at.thread)
  expect(readdirSync(copies)).toEqual([])
})

it('makes room by what is oldest, and still knows which files those were', async () => {
  await committed()
  const first = await at.edit('a.txt', 'x\n')
  const second = await at.edit('b.txt', 'y\n')
  const { size } = at.store.read((sql) => loadCall(sql, second.call))!
  // The limit is exactly the size of the second call, so there is room for that one alone and the
  // older has to go.
  const gone = await at.store.write((sql) => makeRoom(sql, size))
  expect(gone.map(({ call }) => call)).toEqual([first.call])
  // The path and the counts outlast the patch and the old content: two lines became one. Without a
  // snapshot id the file can no longer be reverted.
  expect((await at.changesOf(first.call)).files).toMatchObject([
    { path: 'a.txt', added: 1, removed: 2, diff: null, restore_snapshot_id: null, diff_truncated: true },
  ])
  expect(await at.changesOf(second.call)).toEqual(second.changes)
})

it('takes back a link that a command has left, and nothing through it', async () => {
  await committed()
  const { changes } = await at.run('ln -s b.txt c.txt')
  expect(changes.files).toMatchObject([{ path: 'c.txt', change: 'added' }])
  await at.endTurn()
  const wanted = { turn_id: at.turn, expected_turn_ids: [at.turn], expected_paths: ['c.txt'] }
  expect((await at.ask('POST /patch-undo', wanted)).status).toBe(200)
  // The names in the folder show the link itself, where `existsSync` would follow it and miss one
  // that points nowhere.
  expect(readdirSync(at.folder)).not.toContain('c.txt')
  expect(readFileSync(join(at.folder, 'b.txt'), 'utf8')).toBe('b\n')
})
