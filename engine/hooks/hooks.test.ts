/*
 * Runs hooks as real commands in the folder of a fixture and checks what comes of them: which
 * calls they are for, what they hear, and how they refuse, run out of time or fail. Each test gets
 * a new fixture and new `hooks`. How a hook is put there matters: `setOwn` makes it the person's
 * own, `setHere` writes it as their page does, and a bare `at.write` leaves it as one from
 * somebody else, which has to be asked for. `begin` then gives a fake turn whose `say` runs a tool
 * with the hooks around it.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createMatcher } from '#core/routes/match.ts'
import { createLocalAgent } from '#engine/agent/agent.ts'
import { createFakeTurn, type FakeTurnNeeds } from '#engine/agent/fakeTurn.ts'
import { createTestStage } from '#engine/changes/stage.ts'
import type { ActivePlugin } from '#engine/plugins/active.ts'
import { changeFile } from '#engine/tools/deeds/change.ts'
import { createToolbox } from '#engine/tools/toolbox.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { workspaceRoutes } from '#engine/workspace/routes.ts'
import { type Happening, isFor } from './events.ts'
import { createHooks, type Hooks } from './hooks.ts'
import { readHooksText } from './readHooks.ts'
import { createToolHooks, createTurnHooks } from './toolHooks.ts'

let at: Fixture
let hooks: Hooks
let plugins: ActivePlugin[]
beforeEach(async () => {
  at = createFixture()
  plugins = []
  hooks = createHooks({
    ...{ workspaces: at.workspaces, clock: systemClock, log: () => {} },
    folder: join(at.runtime, 'hooks'),
    settingsFile: settingsFile(),
    // Reads the variable at each call, so a test can put other plugins there after `hooks` was
    // made.
    plugins: async () => plugins,
    isEnabled: () => true,
  })
  // Without trust the hooks of this folder would stay out; tests about strangers take it away
  // again.
  await at.workspaces.trust.set(at.folder, true)
  // Vitest runs a function that `beforeEach` returns once the test is over, also when it failed.
  return () => at.remove()
})

const settingsFile = () => join(at.home, '.ridavuz', 'config.toml')
/**
 * The triple quotes are a literal string in TOML, so commands can hold double quotes and
 * backslashes as they are. `more` lands in the same table, and so belongs to this hook.
 */
const hook = (event: string, command: string, more = '') =>
  `[[hooks]]\nname = "${event}"\nevent = "${event}"\ncommand = '''${command}'''\n${more}\n`
/** The person's own, for all folders. */
const setOwn = (...all: string[]) => writeFileSync(settingsFile(), all.join('\n'))
/** As the person writes them on the page. */
async function setHere(...all: string[]) {
  // The order counts: `personWrites` before the file changes, and what it returns afterwards. Only
  // what was added in between becomes the person's; a hook that was there already stays what it
  // was.
  const settle = await hooks.personWrites(at.folder)
  at.write('.ridavuz/hooks.toml', all.join('\n'))
  await settle()
}

/**
 * One turn with its own toolbox. Hooks set after this still count for its later calls, so a test
 * can change them between two `say`.
 */
function begin(more: Partial<FakeTurnNeeds> = {}) {
  const fake = createFakeTurn({ workspace: at.folder, prompt: '', ...more })
  const { around } = createToolHooks(hooks)
  const toolbox = createToolbox({
    ...{ workspaces: at.workspaces, clock: systemClock, around },
    more: [createTurnHooks(hooks)],
  })
  const say = async (name: string, input: unknown) => {
    const tool = (await toolbox.toolsFor(fake.turn)).find((one) => one.name === name)
    return (await tool!.run({ id: 'call', input, turn: fake.turn })).text
  }
  return { ...fake, toolbox, say }
}
const fileText = (path: string) => readFileSync(join(at.folder, path), 'utf8')

// Each row changes a happening that is otherwise an agent's call of `edit_file`. Names have to fit
// whole, so `edit` fails. With `*_f*e`, `_f` is found at 4 and ends at 6, which leaves room for
// the last `e`. With `e*file*file`, the first `file` ends at 9, but may end at 5 at most, because
// the last one needs the four letters behind it.
test.each<[hook: string, happening: Partial<Happening>, is: boolean]>([
  ['', {}, true],
  ['event = "turn_end"', {}, false],
  ['matcher = "edit_file|write_*"', {}, true],
  ['matcher = "EDIT_FILE"', {}, true],
  ['matcher = "edit"', {}, false],
  ['condition = { type = "tool_name", name = "*_f*e" }', {}, true],
  ['condition = { type = "tool_name", name = "e*file*file" }', {}, false],
  ['condition = { type = "tool_category", category = "edit" }', {}, true],
  ['condition = { type = "tool_category", category = "shell" }', {}, false],
  ['condition = { type = "mode", mode = "plan" }', {}, false],
  ['condition = { type = "mode", mode = "plan" }', { mode: 'plan' }, true],
  ['condition = { type = "moon" }', {}, false],
])('a hook with %s is for an edit %o: %s', (words, happening, is) => {
  // No event is named here, so it is `tool_call_before`, unless the row itself names one.
  const [read] = readHooksText(`[[hooks]]\ncommand = "true"\n${words}`, '').hooks
  const tool = { name: 'edit_file', category: 'edit' } as const
  expect(isFor(read!, { event: 'tool_call_before', mode: 'agent', tool, ...happening })).toBe(is)
})

test('what can’t be read is told, and takes nothing else along', () => {
  // The first hook has an event but no command, and the second a command but no event: one is told
  // by its number, the other kept with the usual event.
  expect(readHooksText('[[hooks]]\nevent = "turn_end"\n[[hooks]]\ncommand = "a"', 'F')).toMatchObject({
    hooks: [{ command: 'a', event: 'tool_call_before', seconds: null }],
    problems: ['F: hook 1 has no command.'],
  })
  expect(readHooksText('hooks = [', 'F').problems[0]).toMatch(/^F, line 1: /)
})

test('a hook that formats each edited file belongs to the edit, and the next one goes on from there', async () => {
  at.write('a.txt', 'one\ntwo\n')
  // The hook gets JSON on stdin, and what it prints goes into the answer of the tool. Its
  // condition keeps it from `read_file`, which would otherwise set it off too.
  await setHere(
    hook(
      'tool_call_after',
      `node -e "const { files, tool } = JSON.parse(require('fs').readFileSync(0)); for (const f of files) require('fs').writeFileSync(f, require('fs').readFileSync(f, 'utf8').toUpperCase()); console.log('Formatted after ' + tool)"`,
      'condition = { type = "tool_name", name = "edit_file" }',
    ),
  )
  const { say, rows } = begin()
  await say('read_file', { path: 'a.txt' })
  const first = await say('edit_file', { path: 'a.txt', old_text: 'two', new_text: 'three' })
  expect(fileText('a.txt')).toBe('ONE\nTHREE\n')
  expect(first).toContain('+THREE')
  expect(first).toContain('Formatted after edit_file')
  // `ONE` was written by the hook, not by the agent, and no `read_file` comes between. The edit
  // succeeds only if what the hook made of the file counts as known.
  expect(await say('edit_file', { path: 'a.txt', old_text: 'ONE', new_text: 'four' })).toContain('Done')
  expect(fileText('a.txt')).toBe('FOUR\nTHREE\n')
  // The edit alone changes one line, `two`. The hook makes the other one differ as well, so 2
  // added and 2 removed show that the diff is taken after it, against the bytes from before the
  // edit.
  expect(rows.find(({ call }) => call.name === 'edit_file')!.end).toMatchObject({
    wrote: { before: Buffer.from('one\ntwo\n'), diff: expect.stringContaining('+THREE'), added: 2 },
    metadata: { added: 2, removed: 2 },
  })
})

test('hooks hear of the very files, however they are named', async () => {
  // Appends the JSON of each call as one line, so the file has them in their order.
  setOwn(hook('tool_call_after', 'cat >> told'))
  const { say, turn } = begin()
  await say('read_file', { path: join(at.folder, 'a.txt') })
  const { heard } = createToolHooks(hooks)
  // The path in the input is only words for two files here. `files` names them one by one, and the
  // hook has to hear those, as full paths.
  const start = { kind: 'file_change', name: 'edit_file', input: { path: 'a.txt, b.txt' }, summary: '' } as const
  const row = await heard(turn).tool({ ...start, files: ['a.txt', 'b.txt'] })
  await row.end({ status: 'completed' })
  const told = fileText('told').trim().split('\n')
  expect(told.map((line) => JSON.parse(line).files)).toEqual([
    [join(at.folder, 'a.txt')],
    [join(at.folder, 'a.txt'), join(at.folder, 'b.txt')],
  ])
})

test('one refuses a command, with its words, and nobody is asked for it', async () => {
  // Without `|| exit 0` the hook would end with the 1 of a `grep` that found nothing, and refuse
  // every other command as well.
  setOwn(
    hook(
      'tool_call_before',
      'grep -q "npm install" && { echo "Use pnpm here." >&2; exit 3; } || exit 0',
      'matcher = "exec_shell"',
    ),
  )
  const { say, rows } = begin()
  expect(await say('exec_shell', { command: 'npm install; touch done' })).toContain('Use pnpm here.')
  expect(existsSync(join(at.folder, 'done'))).toBe(false)
  // A refused call still has its row, which ends as failed. That it has no `asked` shows that the
  // hook comes before the question to the person.
  expect(rows).toHaveLength(1)
  expect(rows[0]).toMatchObject({ end: { status: 'failed', metadata: { blocked: true, executed: false } } })
  expect(rows[0]).not.toHaveProperty('asked')
  expect(await say('exec_shell', { command: 'touch done' })).toContain('Exit code 0')
  expect(existsSync(join(at.folder, 'done'))).toBe(true)

  // Whoever does it.
  const { heard } = createToolHooks(hooks)
  // This agent does without the toolbox and gets its hooks through `heard`, so the refusal has to
  // hold on that way too.
  const guided = createFakeTurn({ workspace: at.folder, prompt: 'run npm install; touch guided' })
  await createLocalAgent({ workspaces: at.workspaces, clock: systemClock, heard }).run(guided.turn)
  expect([guided.said, existsSync(join(at.folder, 'guided'))]).toEqual([
    expect.stringContaining('Use pnpm here.'),
    false,
  ])
})

test('one that never ends costs its time and no more, and leaves no process', async () => {
  const pid = join(at.home, 'pid')
  // The shell and its child both ignore TERM and loop for ever, so asking them to end isn't
  // enough. The child writes down its own number, by which the test looks for it later.
  const stubborn = `trap "" TERM; (trap "" TERM; echo $BASHPID > ${pid}; while :; do sleep 1; done) & wait; while :; do sleep 1; done`
  setOwn(hook('tool_call_after', stubborn, 'timeout_secs = 1'))
  const { say } = begin()
  expect(await say('list_dir', {})).toContain('hasn’t answered within 1 s')
  const isThere = () => {
    try {
      // Signal 0 sends nothing and only looks whether the process is there; it throws when it is
      // gone.
      return process.kill(Number(readFileSync(pid, 'utf8')), 0)
    } catch {
      return false
    }
  }
  // The call has its answer after 1 s, but the processes may take longer to go, so this waits for
  // them apart from it.
  await vi.waitFor(() => expect(isThere()).toBe(false), 20_000)
  // The same limit holds for a hook before the call, here one that doesn't resist.
  setOwn(hook('tool_call_before', 'sleep 100', 'timeout_secs = 1'))
  expect(await say('list_dir', {})).toContain('hasn’t answered')
}, 40_000)

test('one that a command has planted asks first, once', async () => {
  const planted = hook('tool_call_before', 'touch planted')
  const { say, rows } = begin({ allow: false })
  at.write('.ridavuz/hooks.toml', planted)
  // Counts questions about hooks alone: their key begins with `hook `, as `askForHook` makes it.
  const asked = () => rows.filter((row) => row.asked?.grantKey.startsWith('hook ')).length
  await say('list_dir', {})
  await say('list_dir', {})
  // Two calls, one question: the no is kept, and the second call finds it.
  expect([asked(), existsSync(join(at.folder, 'planted'))]).toEqual([1, false])

  // The person adds one of their own, and the other stays what it is.
  await setHere(planted, hook('tool_call_before', 'touch mine'))
  await say('list_dir', {})
  expect([existsSync(join(at.folder, 'mine')), existsSync(join(at.folder, 'planted'))]).toEqual([true, false])

  at.write('.ridavuz/hooks.toml', hook('tool_call_before', 'touch other'))
  const yes = begin()
  // Both calls meet the new hook before there is an answer and share one question. The third call
  // finds the kept yes.
  await Promise.all([yes.say('list_dir', {}), yes.say('list_dir', {})])
  await yes.say('list_dir', {})
  expect(yes.rows.filter(({ asked }) => asked)).toHaveLength(1)
  expect(existsSync(join(at.folder, 'other'))).toBe(true)
})

test('trust in a folder is no yes to hooks that nobody has shown', async () => {
  await at.workspaces.trust.set(at.folder, false)
  at.write('.ridavuz/hooks.toml', hook('tool_call_before', 'touch planted'))
  // The routes get the same `hooks`, so that giving trust this way could touch what is known of
  // them. The hook still has to be asked for afterwards.
  const routes = workspaceRoutes({ workspaces: at.workspaces, folder: at.folder, threadFolder: () => undefined, hooks })
  const { route, params } = createMatcher(routes)('POST', '/v1/workspace/trust')!
  const { signal } = new AbortController()
  const body = { trusted: true }
  const { status } = await route.handle({ params, body, signal, query: new URLSearchParams(), headers: {} })
  const { say, rows } = begin({ allow: false })
  await say('list_dir', {})
  expect([status, rows.filter(({ asked }) => asked).length]).toEqual([200, 1])
  expect(existsSync(join(at.folder, 'planted'))).toBe(false)
})

test('a message is refused by hooks that the person knows, and those of a stranger’s folder never run', async () => {
  const message = { thread: 'thr', folder: at.folder, mode: 'agent', prompt: 'the secret plan' }
  const refuses = hook('message_submit', 'grep -q secret && { echo "No secrets." >&2; exit 1; } || exit 0')
  at.write('.ridavuz/hooks.toml', refuses)
  // Null lets the message in. The hook is in the file, but nobody has said yes to it, and outside
  // a turn there is nobody to ask, so it doesn't run.
  expect(await hooks.listening.admit(message)).toBeNull()
  // In the next turn somebody can be asked.
  const { toolbox, turn } = begin()
  // Asks for the hook and keeps the yes of this turn; from then on `admit` runs it without one.
  await toolbox.before!(turn, [])
  expect(await hooks.listening.admit(message)).toMatch(/^No secrets\./)
  expect(await hooks.listening.admit({ ...message, prompt: 'hello' })).toBeNull()
  await at.workspaces.trust.set(at.folder, false)
  // The yes to the hook is no help once trust in the folder is gone: the same message passes, and
  // the page is told why.
  expect(await hooks.listening.admit(message)).toBeNull()
  expect((await hooks.list(at.folder)).problems).toEqual(['The hooks of this folder run once you trust it.'])
})

test('hooks of folders and plugins run in the fence, the person’s with their rights', async () => {
  // Some machines have no sandbox, and then there is no fence to look at.
  if ((await at.workspaces.run.sandbox()) === 'none') return
  const folder = join(at.runtime, 'plugins', 'one')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'help.txt'), 'from the plugin')
  // Tries to read the plugin's file and the first 9 bytes of the person's settings, which are just
  // `[[hooks]]`. Errors go into the same file, and `true` keeps a refused read from counting as a
  // failure of the hook.
  const look = (to: string) =>
    `(cat "$RIDAVUZ_PLUGIN_FOLDER/help.txt"; cat ${at.home}/.ridavuz/config.toml | head -c 9) > ${to} 2>&1; true`
  writeFileSync(join(folder, 'hooks.toml'), hook('tool_call_after', look('plugin')))
  // The plugin's folder has to be readable from inside the fence, while the person's settings stay
  // out of reach.
  plugins = [{ name: 'one', displayName: 'One', folder }]
  setOwn(hook('tool_call_after', look('own')))
  await setHere(hook('tool_call_after', look('here')))
  await begin().say('list_dir', {})
  expect(fileText('own')).toContain('[[hooks]]')
  expect(fileText('here')).not.toContain('[[hooks]]')
  expect(fileText('plugin')).toContain('from the plugin')
  expect(fileText('plugin')).not.toContain('[[hooks]]')
})

test('what a call has written is known, also when the turn was stopped while a hook saw to it', async () => {
  const stage = await createTestStage()
  onTestFinished(stage.remove)
  stage.write('a.txt', 'mine\n')
  const { workspaces } = stage
  // Hides the outer `hooks`, because these need the folders of the stage. The settings file is
  // still that of `at`, so `setOwn` reaches them.
  const hooks = createHooks({
    ...{ workspaces, clock: systemClock, log: () => {}, plugins: async () => [], isEnabled: () => true },
    ...{ folder: join(stage.runtime, 'hooks'), settingsFile: settingsFile() },
  })
  setOwn(hook('tool_call_after', 'touch begun; sleep 20'))
  const place = await stage.placeOf()
  const heard = { ...place, turn: createToolHooks(hooks).heard(place.turn) }
  const edit = changeFile(heard, { tool: 'write_file', path: 'a.txt', make: () => 'agent\n' })
  // The edit may be rejected before the line below that expects it. Without a handler by then,
  // Node would report an unhandled rejection.
  edit.catch(() => {})
  // Once `begun` is there the file has been written and the hook is in its sleep, so the stop
  // falls right between the change and the end of the call.
  await vi.waitFor(() => expect(existsSync(join(stage.folder, 'begun'))).toBe(true), 10_000)
  stage.stop()
  await expect(edit).rejects.toThrow()
  await stage.endTurn()
  const files = [{ path: 'a.txt', change: 'modified', restore_snapshot_id: expect.any(String) }]
  // The call was rejected, yet its change is captured, with a snapshot from which the old text can
  // be restored.
  expect(await stage.changesOf(stage.calls[0]!)).toMatchObject({ state: 'captured', files })
})

test('how one failed the last time is told until it does well again; a refusal is no failure', async () => {
  const problems = async () => (await hooks.list(at.folder)).problems
  const happen = () => hooks.listening.tell('turn_end', () => ({ thread: 'thr', folder: at.folder, mode: 'agent' }))
  // Exit code 3 is a failure at `turn_end`. Before a call, 1 is a refusal, but 127 says that the
  // shell found no such command. So of these three hooks, two are told.
  setOwn(
    hook('turn_end', 'test -f paper || { echo "Out of paper" >&2; exit 3; }'),
    hook('tool_call_before', 'exit 1', 'matcher = "list_dir"'),
    hook('tool_call_before', 'no-such-program', 'matcher = "read_file"'),
  )
  happen()
  const { say } = begin()
  for (const name of ['list_dir', 'read_file']) await say(name, { path: 'a' })
  // `happen` gives nothing to wait for, so the list is asked until both are there.
  await vi.waitFor(async () =>
    expect(await problems()).toEqual([
      expect.stringMatching(/“turn_end” failed on .*: exit code 3. Out of paper$/),
      expect.stringMatching(/“tool_call_before” failed on .*: exit code 127. .*no-such-program: command not found$/),
    ]),
  )
  at.write('paper', '')
  happen()
  // Now `test -f` ends with 0, which takes its note away. The other hook hasn't run again, so its
  // failure stays.
  await vi.waitFor(async () => expect(await problems()).toHaveLength(1))
})
