/*
 * Runs the local agent against a real folder on disk and checks what it says, which tool calls it
 * makes and what is left in the files. Each test gets a fresh fixture, and a fake turn plays the
 * host: it hands over the prompt, allows or refuses calls, answers questions and records
 * everything in rows, pieces and replies. Most tests wait for the whole run on a clock that is
 * twenty times faster. Those about interruptions start the run, poll until it has got far enough,
 * and only then steer or stop it.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { type Clock, createTestClock, systemClock } from '#core/clock.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { createLocalAgent } from './agent.ts'
import { createFakeTurn, type FakeTurnNeeds } from './fakeTurn.ts'

/** Speaks without taking breath. */
const hurried: Clock = { ...systemClock, after: (ms, run) => systemClock.after(ms / 20, run) }

let at: Fixture
beforeEach(() => {
  at = createFixture()
})
afterEach(() => at.remove())

/**
 * Starts the run without waiting for it. Object.assign puts the promise on the fake itself and not
 * on a copy, so a test can go on watching the very object that the turn fills, and await done when
 * it likes.
 */
const begin = (prompt: string, more: Partial<FakeTurnNeeds> = {}, clock = hurried) => {
  const fake = createFakeTurn({ workspace: at.folder, prompt, ...more })
  return Object.assign(fake, { done: createLocalAgent({ workspaces: at.workspaces, clock }).run(fake.turn) })
}
/**
 * Waits for the end, so a run that rejects fails the test here. Tests that must step in halfway
 * use begin instead.
 */
const ask = async (prompt: string, more?: Partial<FakeTurnNeeds>) => {
  const fake = begin(prompt, more)
  await fake.done
  return fake
}

it('shows around with what is really there', async () => {
  at.write('package.json', '{"name":"kite","scripts":{"dev":"x","test":"y"}}')
  at.write(
    'README.md',
    '# Kite\n\n[![ci](x)](y)\n\nA **small** [toy](https://x.example) that flies.\n\n```sh\nrm -rf /\n```\n',
  )
  at.write('src/a.ts', '')
  at.write('src/b.ts', '')
  const { said, rows, pieces } = await ask('Hello there')
  // The four files are package.json, README.md and the two under src/. The name comes from
  // package.json, not from the folder.
  expect(said).toContain('**kite** is a Node project with 4 files, written mostly in TypeScript.')
  // The heading and the badge are passed over, and the bold and link marks are gone from the
  // sentence.
  expect(said).toContain('In its own words: *A small toy that flies.*')
  expect(said).toContain('- `src/`: 2 files, mostly TypeScript')
  expect(said).toContain('```sh\nnpm install\nnpm run dev\nnpm test\n```')
  expect(said).toContain('- `read README.md`')
  // The order is fixed: the README is taken up only after the folder has been listed.
  expect(rows.map(({ call }) => call.name)).toEqual(['list_dir', 'read_file'])
  // An answer arrives in small pieces, never as one block.
  expect(Math.max(...pieces.map((piece) => piece.length))).toBeLessThan(60)
})

it('carries out the instructions of a run, though they tell its hours like a wish for another one', async () => {
  at.write('kite.txt', 'It flies.')
  const { turn, rows } = createFakeTurn({ workspace: at.folder, prompt: 'every weekday at 8:00, read kite.txt' })
  // A makeRoutine that rejects would make the run fail, so this passes only if the agent doesn't
  // try to make a routine.
  const agent = createLocalAgent({ workspaces: at.workspaces, clock: hurried, makeRoutine: () => Promise.reject() })
  await agent.run(Object.assign(turn, { kind: 'run' }))
  expect(rows.map(({ call }) => [call.name, call.input])).toEqual([['read_file', { path: 'kite.txt' }]])
})

it('gets through a folder with a file without end', async () => {
  at.write('package.json', '{}')
  // Truncating to a greater length makes the file grow without writing its content. 2 ** 40 is
  // 1,099,511,627,776 bytes, which the agent rounds to 1100 GB.
  truncateSync(join(at.folder, 'package.json'), 2 ** 40)
  expect((await ask('Hello there')).said).toContain('**project** is a Node project with 1 file')
  expect((await ask('read package.json')).said).toContain('isn’t text (1100 GB)')
})

it('has something to say about an empty folder, and about none', async () => {
  expect((await ask('hi')).said).toContain('**project** is still empty.')
  expect((await ask('list', { workspace: null })).said).toContain('has no folder')
})

it('writes only what was allowed, and what the person has seen', async () => {
  const refused = await ask('write notes/today.md: Fly a kite', { allow: false })
  expect(refused.rows[0]).toMatchObject({ asked: { kind: 'edit' }, refused: true })
  // A refused call has no end at all, unlike one that was carried out and failed.
  expect(refused.rows[0]).not.toHaveProperty('end')
  // Not even the parent folder may be made before the person has agreed.
  expect(existsSync(join(at.folder, 'notes'))).toBe(false)

  const made = await ask('write notes/today.md: Fly a kite')
  // The prompt has no line break at its end; the agent adds one.
  expect(readFileSync(join(at.folder, 'notes/today.md'), 'utf8')).toBe('Fly a kite\n')
  expect(made.rows[0]).toMatchObject({
    call: { kind: 'file_change', name: 'write_file', input: { path: 'notes/today.md', content: 'Fly a kite\n' } },
    end: {
      status: 'completed',
      metadata: { added: 1, removed: 0, diff: expect.stringContaining('@@ -0,0 +1,1 @@\n+Fly a kite\n') },
    },
  })

  // Changed while the person was thinking: their own words stay.
  const fake = createFakeTurn({ workspace: at.folder, prompt: 'write notes/today.md: Mine' })
  const tool = fake.turn.tool
  // The wrapper changes the file after the agent has prepared its call and before the call goes
  // through. The agent has to notice that the content is no longer what the diff was made from.
  fake.turn.tool = async (call) => {
    writeFileSync(join(at.folder, 'notes/today.md'), 'Theirs\n')
    return tool(call)
  }
  await createLocalAgent({ workspaces: at.workspaces, clock: hurried }).run(fake.turn)
  expect(fake.rows[0]).toMatchObject({ end: { status: 'failed', metadata: { is_error: true } } })
  expect(readFileSync(join(at.folder, 'notes/today.md'), 'utf8')).toBe('Theirs\n')
})

// The link has a harmless name but leads to the hooks file, so it is asked for as a command as
// well. Its key ends in 64 hex digits that depend on the content, while the key for a plain file
// names the path alone.
it.each([
  ['notes.txt', 'edit', /^write notes\.txt$/],
  // What gives commands is one, under whatever name. A yes to it holds for this very content.
  ['.ridavuz/hooks.toml', 'command', /^write \.ridavuz\/hooks\.toml [\da-f]{64}$/],
  ['link.txt', 'command', /^write link\.txt [\da-f]{64}$/],
])('asks for %s and no other file, as for an %s', async (path, kind, grantKey) => {
  at.write('.ridavuz/hooks.toml', 'x = 0\n')
  symlinkSync('.ridavuz/hooks.toml', join(at.folder, 'link.txt'))
  const { rows } = await ask(`write ${path}: x = 1`, { allow: false })
  expect(rows[0]!.asked).toMatchObject({ kind, grantKey: expect.stringMatching(grantKey) })
})

it('tells whether the person trusts the folder; of the scratch folder nobody has to say so', async () => {
  const scratch = join(at.home, '.ridavuz/scratch/default')
  mkdirSync(scratch, { recursive: true })
  // Gives a pair: what the agent tells when it asks for a write, and when it asks for a command.
  // Both are refused, so the folder stays as it was.
  const isTrusted = async (workspace: string) => {
    const asked = await Promise.all(['write a: b', 'run true'].map((words) => ask(words, { workspace, allow: false })))
    return asked.map(({ rows }) => rows[0]!.asked!.trusted)
  }
  expect([await isTrusted(at.folder), await isTrusted(scratch)]).toEqual([
    [false, false],
    [true, true],
  ])
  // Comes after the first comparison, which needs the folder still untrusted.
  await at.workspaces.trust.set(at.folder, true)
  expect(await isTrusted(at.folder)).toEqual([true, true])
})

it('runs a command and tells how it ended', async () => {
  const { rows, said } = await ask('run echo one; echo two >&2; exit 4')
  // An exit code of 4 is still a completed call: the command ran, and the code is its result. The
  // detail holds both standard output and standard error.
  expect(rows[0]).toMatchObject({
    call: { kind: 'command_execution', name: 'exec_shell', input: { command: 'echo one; echo two >&2; exit 4' } },
    asked: { kind: 'command' },
    end: { status: 'completed', detail: 'one\ntwo', metadata: { exit_code: 4, duration_ms: expect.any(Number) } },
  })
  expect(said).toContain('exit code 4')
  expect((await ask('run touch never', { allow: false })).said).toContain('haven’t run it')
  expect(existsSync(join(at.folder, 'never'))).toBe(false)
})

it('runs the tests that the folder has, and says what it can’t do about them', async () => {
  const wish = 'Run tests and fix failures'
  const withTest = (test: string) => at.write('package.json', JSON.stringify({ scripts: { test } }))
  // This is the placeholder that npm init writes. It counts as having no tests, so no command is
  // run.
  withTest('echo "Error: no test specified" && exit 1')
  const none = await ask(wish)
  expect([none.rows, none.said]).toEqual([[], expect.stringMatching(/^I find no tests .* takes a language model/)])
  withTest('exit 3')
  const failing = await ask(wish)
  expect(failing.rows[0]).toMatchObject({
    call: { input: { command: 'npm test' } },
    end: { metadata: { exit_code: 3 } },
  })
  // The result comes first, then the remark that fixing is beyond this agent.
  expect(failing.said).toMatch(/exit code 3[\s\S]*takes a language model/)
})

it('stays in the folder, and says what is missing', async () => {
  writeFileSync(join(at.home, 'secret'), 'secret')
  const outside = await ask('read ../secret')
  expect(outside.rows[0]).toMatchObject({ end: { status: 'failed', summary: 'Path escapes workspace: ../secret' } })
  expect(outside.said).toContain('outside the folder')
  expect((await ask('read nothing.txt')).said).toBe('There is no nothing.txt.')
  // The fake allows the call here, so it is the agent's own tool that keeps the file from being
  // written outside.
  expect((await ask('write ../new: x')).rows[0]).toMatchObject({ end: { status: 'failed' } })
  at.write('.env', 'KEY=secret')
  expect((await ask('read .env')).said).toBe('.env is off limits for agents.')
  // The ban on .env holds for commands too, not just for the agent's own reading.
  expect((await ask('run cat .env')).said).toContain('Permission denied')
  expect(existsSync(join(at.home, 'new'))).toBe(false)
})

it('finds text in every file that is text, and marks what was too much', async () => {
  at.write('a.txt', 'nothing\nA Needle here\n')
  at.write('b/c.txt', 'needle')
  // The zero byte marks the file as binary, so the search passes over it although the word is in
  // it.
  at.write('b/binary', new Uint8Array([0, ...Buffer.from('needle')]))
  const found = await ask('find needle')
  // Capitals make no difference: needle finds Needle. Each hit reads path, line number, text.
  expect(found.rows[0]!.end!.detail).toBe('a.txt:2: A Needle here\nb/c.txt:1: needle')
  expect((await ask('find needle in b/')).rows[0]!.end!.detail).toBe('b/c.txt:1: needle')
  at.write('long.txt', 'needle\n'.repeat(3000))
  expect((await ask('find needle')).rows[0]!.end!.metadata).toEqual({ truncated: true })
  expect((await ask('read long.txt')).said).toContain('`long.txt` has 3,000 lines.')
  expect((await ask('read b/binary')).said).toContain('isn’t text')
})

it('turns to what is said meanwhile', async () => {
  // Needs the real clock: at the hurried pace the first answer could be over before the second
  // message comes.
  const fake = begin('hello', {}, systemClock)
  await expect.poll(() => fake.pieces.length).toBeGreaterThan(2)
  fake.steer('list')
  await fake.done
  expect(fake.replies).toHaveLength(2)
  // The tour is broken off before it gets to this hint.
  expect(fake.replies[0]).not.toContain('ask me something')
  expect(fake.replies[1]).toBe('This folder is empty.')
})

it('answers while a command runs, and ends it when told to', async () => {
  const fake = begin('run echo started; sleep 60')
  await expect.poll(() => fake.rows.length).toBe(1)
  fake.steer('list')
  // The list is answered while the sleep of 60 seconds still goes on, so talking doesn't wait for
  // the command.
  await expect.poll(() => fake.said).toContain('This folder is empty.')
  fake.steer('Stop!')
  await fake.done
  expect(fake.rows[0]!.end).toMatchObject({
    status: 'failed',
    summary: expect.stringMatching(/^Tool execution cancelled:/),
  })
  expect(fake.said).toMatch(/Stopped.*\.$/)
})

it.each(['hello', 'run sleep 600'])('ends at once when the turn is stopped (%s)', async (prompt) => {
  // No pause of the agent ever ends by this clock, and the command outlasts the test.
  const fake = begin(prompt, {}, createTestClock())
  // One condition serves both prompts: hello shows itself by a spoken piece, the command by a row
  // that was asked about.
  await expect.poll(() => fake.pieces.length + fake.rows.filter(({ asked }) => asked).length).toBeGreaterThan(0)
  fake.stop()
  await expect(fake.done).rejects.toThrow('stopped')
})

it('asks, and acts on the answer', async () => {
  at.write('src/a.ts', '// TODO: wind\n')
  at.write('docs/a.md', 'Read me\n')
  const choice = (id: string, label: string) => ({ id, kind: 'choice' as const, label, value: label })
  const answers = [choice('next', 'Find what is left to do'), choice('places', 'docs')]
  const fake = await ask('ask me something', { answers })
  expect(fake.questions.map(({ options }) => options!.map(({ label }) => label))).toEqual([
    ['Look around', 'Find what is left to do', 'Nothing yet'],
    ['docs', 'src'],
  ])
  // The chosen place is listed before the next step is taken, whatever the order of the questions.
  // src was offered but not chosen, so it isn't listed.
  expect(fake.rows.map(({ call }) => call.input)).toEqual([{ path: 'docs' }, { pattern: 'TODO' }])
  expect((await ask('ask me something', { answers: null })).said).toContain('That’s fine.')
})
