/*
 * Runs whole turns through createPrograms against a small script started as the agent program, in
 * a fresh folder for each test. The lines of a prompt tell that script what to do, so a test
 * steers the program by its prompt and then checks replies, rows, files and errors. Turns of one
 * test share the kept memory and the current set of programs. Opening a new set forgets the
 * running programs but not that memory, which is how a new start is played.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createFakeTurn, type FakeTurnNeeds } from '#engine/agent/fakeTurn.ts'
import type { Turn } from '#engine/agent/provider.ts'
import { createHooks } from '#engine/hooks/hooks.ts'
import { createToolHooks } from '#engine/hooks/toolHooks.ts'
import type { ExecutorRecord, ItemRecord } from '#engine/records.ts'
import { ruleOf } from '#engine/threads/grants.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { createPrograms, type Programs, type ProgramsNeeds } from './programs.ts'

const standIn = fileURLToPath(new URL('../../../tests/agentProgram/standIn.mjs', import.meta.url))

/**
 * All three are made anew before each test, while inside a test they carry over from one turn to
 * the next.
 */
let at: Fixture
let programs: Programs
let memory: ReturnType<Turn['memory']['read']>
/**
 * What more holds is spread first, so it can add hooks or words but can't replace the workspaces,
 * the clock or the settings. Each call begins with no running programs.
 */
const open = (command: [string, ...string[]] = [process.execPath, standIn], more: Partial<ProgramsNeeds> = {}) =>
  createPrograms({
    ...more,
    workspaces: at.workspaces,
    clock: systemClock,
    file: {
      // programsIn takes nothing but the agents from this. The entry has no name, so the program
      // goes by its id, mine, in messages, although the executor record says Mine.
      read: () => ({
        provider: null,
        model: null,
        providers: new Map(),
        voice: {},
        agents: new Map([['mine', { command }]]),
      }),
    },
  })

// Without trust every turn would fail in enter before a program starts. Tests about distrust take
// it back themselves.
beforeEach(async () => {
  at = createFixture()
  memory = []
  programs = open()
  await at.workspaces.trust.set(at.folder, true)
})
afterEach(() => at.remove())

const mine: ExecutorRecord = { kind: 'acp', agent_id: 'mine', agent_name: 'Mine', transport: 'acp' }

/**
 * Starts a turn without waiting for it, so that a test can look at rows or stop it midway. What
 * turnMore holds is assigned last and wins over the defaults, and set adds a model or level to the
 * executor.
 */
function begin(prompt: string, more: Partial<FakeTurnNeeds> = {}, turnMore: Partial<Turn> = {}, set = {}) {
  const fake = createFakeTurn({ workspace: at.folder, prompt, ...more })
  const turn = Object.assign(fake.turn, {
    provider: { kind: null, routeId: null, program: { ...mine, ...set } },
    memory: {
      ...fake.turn.memory,
      read: () => memory,
      // Replaces what was kept instead of adding to it. programFor reads the last message from
      // here to decide whether the session can go on.
      renew: async (messages: readonly unknown[]) => {
        memory = messages.map((message) => ({ turn: 'turn_1', message }))
      },
    },
    ...turnMore,
  })
  // Never rejects: it gives null for a turn that ended well and the error's message otherwise, so
  // a failed turn can be compared like any other value.
  const ended = programs.run(turn).then(
    () => null,
    (error: Error) => error.message,
  )
  return Object.assign(fake, { ended })
}
async function say(...given: Parameters<typeof begin>) {
  const fake = begin(...given)
  return { ...fake, said: fake.replies, error: await fake.ended }
}

it('shows thoughts, replies, tasks, commands and changes, each asked for as it is', async () => {
  at.write('notes.txt', 'One\n')
  const lines = [
    'think Hm.',
    'say Let me look.',
    'plan Look, Change',
    'run cat notes.txt',
    'edit notes.txt Two',
    'say Done.',
  ]
  const { said, rows, error } = await say(lines.join('\n'))
  expect({ error, said }).toEqual({ error: null, said: ['Hm.', 'Let me look.', 'Done.'] })
  const todos = ['Look', 'Change'].map((content) => ({ content, status: 'pending' }))
  expect(rows).toMatchObject([
    { call: { name: 'todo_write', input: { todos } }, end: { status: 'completed' } },
    {
      call: { kind: 'command_execution', name: 'exec_shell', input: { command: 'cat notes.txt' } },
      asked: { kind: 'command', grantKey: 'run@mine cat notes.txt', trusted: true },
      end: { status: 'completed', detail: 'One' },
    },
    {
      call: {
        kind: 'file_change',
        name: 'edit_file',
        input: { path: 'notes.txt', diff: expect.stringContaining('+Two') },
      },
      asked: { kind: 'edit', grantKey: 'edit notes.txt' },
      end: { status: 'completed', metadata: { added: 1, removed: 1 } },
    },
  ])
  expect(readFileSync(join(at.folder, 'notes.txt'), 'utf8')).toBe('Two\n')
  // The key of the question has to turn back into a rule for exactly this command, so that a
  // lasting permission covers nothing wider.
  expect(ruleOf('exec_shell', rows[1]!.asked!.grantKey)).toMatchObject({
    command: 'cat notes.txt',
    command_exact: true,
  })
})

it('does nothing that the person or the folder forbids', async () => {
  const denied = await say('run touch made', { allow: false })
  expect(denied.said).toEqual(['refused: reject_once'])
  // The refused call still leaves its row, though the command has made no file.
  expect(denied.rows).toHaveLength(1)
  expect(existsSync(join(at.folder, 'made'))).toBe(false)
  // Others than the usual edits: what decides what may run, what lies elsewhere, and what no agent gets.
  const { rows } = await say('edit .ridavuz/hooks.toml x\nedit ../elsewhere x\nedit .env x', { allow: false })
  // Each row gives the kind of its question or, where none was asked, the reason it ended. The
  // first two count as commands and not as edits, and .env is turned down without a question.
  expect(rows.map(({ asked, end }) => asked?.kind ?? end?.metadata?.reason)).toEqual([
    'command',
    'command',
    'off limits for agents',
  ])
})

/** What lets such hooks of the person have their say. */
function heardBy(hooksText: string) {
  const settingsFile = join(at.home, 'hooks.toml')
  writeFileSync(settingsFile, hooksText)
  const hooks = createHooks({
    ...{ settingsFile, folder: join(at.runtime, 'hooks'), workspaces: at.workspaces, clock: systemClock },
    ...{ plugins: async () => [], isEnabled: () => true, log: () => {} },
  })
  return createToolHooks(hooks).heard
}

it('shows a command at work that the program never says it has begun', async () => {
  // The command can't end before the file go exists, so a row seen until then was shown while it
  // was still at work.
  const turn = begin('just until [ -e go ]; do sleep 0.05; done')
  await expect.poll(() => turn.rows).toHaveLength(1)
  expect(turn.rows[0]!.end).toBe(undefined)
  at.write('go', '')
  expect(await turn.ended).toBe(null)
  expect(turn.rows).toMatchObject([{ call: { name: 'exec_shell' }, end: { status: 'completed' } }])
})

it('tells hooks once of what was done, however often the program has said what it is', async () => {
  // The hook appends the event it reads and a line break to a file in the folder, so each call it
  // hears of leaves one line of JSON.
  const heard = heardBy(`[[hooks]]\nevent = "tool_call_after"\ncommand = "cat >> told; echo >> told"\n`)
  programs = open(undefined, { heard })
  const { rows } = await say('rush touch made')
  // The call is shown twice, first under a provisional title and then with its real command, but
  // the hook must hear only of the latter.
  expect(rows.map(({ call }) => call.input.command)).toEqual(['Terminal', 'touch made'])
  const told = readFileSync(join(at.folder, 'told'), 'utf8').split('\n').filter(Boolean)
  expect(told.map((line) => JSON.parse(line).input)).toEqual([{ command: 'touch made' }])
})

it('hears what a slash stands for, and heeds the person’s hooks', async () => {
  // grep -qv succeeds only if some line lacks the word. An event that names made on its single
  // line therefore fails the hook, which writes its reason and exits with 1.
  const heard = heardBy(`[[hooks]]\ncommand = "grep -qv made || { echo Not that. >&2; exit 1; }"\n`)
  // The words put before the prompt are obeyed as well: run touch made becomes a say line first,
  // and the person's own line follows it.
  programs = open(undefined, { heard, before: async (_, [words]) => [`say It means ${words?.split(' ')[0]}.`] })
  const { said, rows } = await say('run touch made')
  expect(said).toEqual(['It means run.', 'refused: reject_once'])
  expect(rows).toMatchObject([{ end: { status: 'failed', summary: expect.stringMatching(/^Not that\./) } }])
  expect(existsSync(join(at.folder, 'made'))).toBe(false)
})

it('starts only in folders that the person trusts, and sees neither our keys nor our data', async () => {
  const secrets = ['../.ridavuz/tasks/runtime/key', '../.ridavuz/config.toml', '../.ssh/id', '.env']
  // The last path, .env, is left out here, because it is to appear only after the first turn has
  // started the program.
  for (const path of secrets.slice(0, 3)) at.write(path, 'secret')
  await say('say Hello')
  // It runs already when this one comes.
  at.write('.env', 'secret')
  const look = secrets.map((path) => `read ${join(at.folder, path)}`).join('\n')
  // Four reads each give nothing, and the final point shows that the program got through all of
  // them.
  expect((await say(`${look}\nsay .`)).said.join('')).toBe('nothing'.repeat(4).concat('.'))
  programs = open()
  // Both ways to start a program, a turn and a question about its offers, go through the same
  // check.
  await at.workspaces.trust.set(at.folder, false)
  expect((await say('say Hello')).error).toContain('starts only in folders that you trust')
  await expect(programs.offers('mine', at.folder, null)).rejects.toThrow('starts only in folders that you trust')
  await at.workspaces.trust.set(at.folder, true)
  mkdirSync(join(at.folder, '.ridavuz'), { recursive: true })
  at.write('.ridavuz/sandbox.toml', 'restrict_network = true\n')
  // The folder is trusted again, so this error comes from the restricted network alone.
  expect((await say('say Hello')).error).toContain('sandbox.toml')
})

it('works with the model and the thinking that were chosen, and offers what each model has', async () => {
  expect(await programs.offers('mine', at.folder, null)).toMatchObject({
    models: { current: 'quick', choices: [{ value: 'quick', name: 'QUICK' }, { value: 'deep' }] },
    levels: { current: 'low', choices: [{ value: 'low' }, { value: 'high' }] },
  })
  expect((await programs.offers('mine', at.folder, 'deep')).levels).toBe(null)
  expect((await say('settings', {}, {}, { thought_level: 'high' })).said).toEqual(['quick high'])
  // The deep model has no levels, so setUp passes over high without an error. It can tell because
  // it sets the model first.
  expect((await say('settings', {}, {}, { model: 'deep', thought_level: 'high' })).said).toEqual(['deep none'])
  // The session still stands on deep from the turn before. With nothing chosen, setUp goes back to
  // what the program had set when it started, quick and low.
  expect((await say('settings')).said).toEqual(['quick low'])
  expect((await say('mode', {}, { isPlanning: () => true })).said).toEqual(['plan'])
  // The same holds for the mode: after a turn in plan mode, the next one has to set the usual mode
  // again.
  expect((await say('mode')).said).toEqual(['code'])
  expect((await say('settings', {}, {}, { model: 'gone' })).error).toContain('“gone” isn’t offered any more')
})

it('goes on with its session, also after a new start; a copy hears what was said', async () => {
  await say('say One')
  // The verb heard replies with all that the session was told, so one session has to show both
  // prompts.
  expect((await say('heard')).said).toEqual(['say One\nheard\n'])
  // No program is running now, so the session can only be found by the id in the kept memory.
  programs = open()
  expect((await say('heard')).said).toEqual(['say One\nheard\nheard\n'])
  const history = [{ kind: 'user_message', detail: 'say One' }] as ItemRecord[]
  // Another thread id doesn't match the kept record, so a new session begins and gets the history
  // as text before the prompt.
  const copy = await say('heard', {}, { threadId: 'thr_2', history: () => history })
  expect(copy.said.join('')).toMatch(/Person: say One\n\nThe person says now:\nheard/)
})

it('hears who it is when it starts, and again only when that has changed', async () => {
  const heard = async (instructions: string) => (await say('heard', {}, { instructions })).said.join('')
  const first = 'Your name is Kelp.\n\nThe person says now:\nheard\n'
  expect(await heard('Your name is Kelp.')).toBe(first)
  expect(await heard('Your name is Kelp.')).toBe(`${first}heard\n`)
  // A hash of the instructions is kept with the session. Kelp twice gives the same hash and adds
  // nothing, while Tide gives another, so the new text is sent with a note that it replaces the
  // old.
  const changed = await heard('Your name is Tide.')
  expect(changed).toMatch(
    /^Your name is Kelp.*From now on .*\n\nYour name is Tide\.\n\nThe person says now:\nheard\n$/s,
  )
  programs = open()
  // The hash outlives the new start too, so the same instructions aren't told again.
  expect(await heard('Your name is Tide.')).toBe(`${changed}heard\n`)
})

it.each(['wait', 'ignore'])('stops at once, whether the program hears it or not (%s)', async (verb) => {
  const turn = begin(`say Begun\n${verb}`)
  // Waits for the first reply, so that the stop comes while the prompt is being worked on.
  await expect.poll(() => turn.replies).toEqual(['Begun'])
  const began = performance.now()
  turn.stop()
  expect(await turn.ended).toBe('stopped')
  // A program that ignores the request to cancel is ended after 700 ms, so five seconds leave
  // ample room on a slow machine.
  expect(performance.now() - began).toBeLessThan(5000)
  expect((await say('say Again')).said).toEqual(['Again'])
})

it('says so when a program has nothing to say', async () => {
  const lines: string[] = []
  const status = async (line: string) => void lines.push(line)
  for (const words of ['think Hm.', 'say Hello', 'plan One']) await say(words, {}, { status })
  // Only the first of the three turns is silent: thoughts alone don't count as a word, but a reply
  // or a plan does.
  expect(lines).toEqual(['mine has ended without a word.'])
})

it('says when a program has died, isn’t there or is none, and works again once it is', async () => {
  const dead = await say('say Begun\nwrite last.txt x\ndie')
  expect(dead.error).toMatch(/^mine has ended by itself \(exit code 3\)\. /)
  // What was said and done before the end stays, with its row closed as completed.
  expect(dead).toMatchObject({ said: ['Begun'], rows: [{ end: { status: 'completed' } }] })
  expect((await say('say Again')).said).toEqual(['Again'])
  expect((await say('flood')).error).toBe('mine has written far too much at once.')
  expect((await say('say Again')).said).toEqual(['Again'])
  programs = open(['no-such-program'])
  expect((await say('say Hello')).error).toContain('there is no program “no-such-program”')
  const file = join(at.home, 'agent')
  // A wrapper of its own can be deleted later, which makes the program vanish without touching
  // Node or the script.
  writeFileSync(file, `#!/bin/sh\nexec ${process.execPath} ${standIn}\n`, { mode: 0o755 })
  const isFound = async () => (await programs.list()).find(({ id }) => id === 'mine')?.isFound
  programs = open([file])
  expect([(await say('say Hello')).said, await isFound()]).toEqual([['Hello'], true])
  rmSync(file)
  // An entry from the settings stays in the list when its program is gone, so this is false and
  // not undefined.
  expect(await isFound()).toBe(false)
  // This command exists but exits at once without speaking the protocol, unlike the missing one
  // above.
  programs = open(['true'])
  expect((await say('say Hello')).error).toContain('has ended by itself')
})
