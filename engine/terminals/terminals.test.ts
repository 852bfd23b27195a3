/*
 * Runs real commands in the terminals of a workspace made for each test, and looks at them as a
 * page would, through the route handlers. The agent's side goes straight to `terminals.begin`, the
 * person's side through `ask`. Both read the shared `at` and `posture` at the moment of the call,
 * so a test can change the posture halfway. The helpers for typing and seeing mean the first
 * terminal in the list, so a command must have begun before they are used. The last test needs
 * none of this and tries the log alone.
 */
import { chmodSync, existsSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { Posture } from '#engine/records.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { createLog } from './log.ts'
import { terminalRoutes } from './routes.ts'

let at: Fixture
let posture: Posture
beforeEach(() => {
  at = createFixture()
  posture = 'ask'
})
afterEach(() => {
  // Before the folder goes, as a test may leave a `sleep 600` running in it.
  at.workspaces.terminals.forget('thr_1')
  at.remove()
})

const begin = (line: string, takesInput = false) =>
  at.workspaces.terminals.begin('thr_1', line, { folder: at.folder, isFree: posture === 'full_access', takesInput })
const run = async (line: string) => (await (await begin(line)).command.ended).text

/** As a page asks. */
async function ask(name: string, body: object = {}, terminal = '') {
  const routes = terminalRoutes({
    workspaces: at.workspaces,
    folder: at.folder,
    // Null stands for a conversation without a folder of its own, which then works in `at.folder`;
    // other ids are unknown.
    threadFolder: (id) => (id === 'thr_1' ? null : undefined),
    threadPosture: () => posture,
  })
  const route = routes.find((one) => one.path.endsWith(name))!
  // From byte 0 each time, so a test sees all that is kept, not just what is new.
  const query = new URLSearchParams(name === '/output' ? { cursor: '0', format: 'base64' } : {})
  const params = { id: 'thr_1', terminal }
  const answer = await route.handle({ params, query, headers: {}, body, signal: new AbortController().signal })
  // biome-ignore lint/suspicious/noExplicitAny: each route has its own.
  return { status: answer.status, ...(answer.body as any) }
}
const list = async () =>
  (await ask('/terminals')).terminals as { terminal_id: string; name: string; running: boolean }[]
const first = async () => (await list())[0]!.terminal_id
const type = async (data: string) => ask('/input', { data, encoding: 'text' }, await first())
/** What a person sees, without the signs between. */
const seen = async () => {
  // The carriage returns go as well, so what a program has overwritten stays: '10%\r100%' is seen
  // as '10%100%', while the command's own text has only '100%'.
  const { data } = await ask('/output', {}, await first())
  return Buffer.from(data, 'base64')
    .toString()
    .replace(/\x1b(\[[?!\d;]*[a-zA-Z]|\]133;A[;\d]*\x07)/g, '')
    .replaceAll('\r', '')
}

it('runs the commands of a conversation in one terminal, and takes another only while that is busy', async () => {
  // `test -t 1` lets 'red' through only if the output is a terminal.
  expect(await run('test -t 1 && echo -e "\\e[31mred\\e[0m"; printf "10%%\\r100%%\\n"; exit 3')).toBe('red\n100%\n')
  const server = await begin('echo up; sleep 600')
  expect(server.isNew).toBe(false)
  expect((await begin('echo beside')).isNew).toBe(true)
  expect((await list()).map(({ name }) => name)).toEqual(['Agent', 'Agent 2'])
  await expect.poll(server.command.output).toBe('up\n')
  server.command.stop()
  await server.command.ended
  // Taken by the first terminal again, now that its server has ended: `seen` reads that one, and
  // finds `$ true` in it.
  expect((await begin('true')).isNew).toBe(false)
  expect(await seen()).toMatch(/^\$ test .*\nred\n10%100%\n\$ echo up; sleep 600\nup\n\$ true\n/)
  const last = await begin('sleep 600')
  at.workspaces.terminals.forget('thr_1')
  expect(await last.command.ended).toMatchObject({ how: 'stopped' })
})

it.each(['sandboxed', 'plain'])('ends the program in front with Ctrl+C, which still tidies up (%s)', async (how) => {
  if (how === 'plain') {
    at.remove()
    const bin = createFixture()
    at = createFixture({ PATH: bin.folder })
    // The command below needs no program but these two: the rest of it is built into the shell.
    for (const name of ['bash', 'sleep']) bin.write(name, `#!/bin/sh\nexec /usr/bin/${name} "$@"\n`)
    for (const name of ['bash', 'sleep']) chmodSync(join(bin.folder, name), 0o755)
  }
  // The file appears only after the trap is set, so Ctrl+C can't come too early.
  const { command } = await begin(`trap 'echo tidy; exit 7' INT; : > ready; while :; do sleep 0.1; done`)
  await expect.poll(() => existsSync(join(at.folder, 'ready'))).toBe(true)
  expect(await type('\x03')).toMatchObject({ status: 200, written: 1 })
  // The exit code is that of the trap, so the program ended by itself and was not stopped. '^C' is
  // the terminal's echo of the key.
  expect(await command.ended).toMatchObject({ how: 'exit', exitCode: 7, text: '^Ctidy\n' })
  expect(await run('echo next')).toBe('next\n')
})

it('waits for nobody to turn pages or to write into an editor', async () => {
  await at.git('init')
  // Sixty lines are more than the 30 rows of the screen, so a pager would stop and wait for a key.
  await at.git('commit', '--allow-empty', '-m', 'Number\n'.repeat(60))
  writeFileSync(join(at.home, '.gitconfig'), '[core]\npager = less\neditor = vi\n[user]\nname = Me\nemail = me@x.org\n')
  const log = await run('git log; git log | less')
  // 60 from each of the two logs, the second through `less` by name.
  expect(log.match(/Number/g)).toHaveLength(120)
  expect(await run('git commit --allow-empty')).toContain('supply the message using either -m or -F')
})

it('takes an answer of the person only for a command that is to have one', async () => {
  const ask = 'read -p "Who? " name; echo "Hello $name"'
  // `read` finds the end of its input at once and leaves the name empty. Bash shows the question
  // only when the input is a terminal, so it is missing too.
  expect(await run(ask)).toBe('Hello \n')
  const { command } = await begin(ask, true)
  await expect.poll(command.output).toBe('Who? ')
  await type('you\r')
  expect((await command.ended).text).toBe('Who? you\nHello you\n')
})

it('is the person’s between the commands, behind the same fence', async () => {
  await run('true')
  // No Enter at the end: the half line keeps the terminal busy, and the agent's next command gets
  // another.
  await type('echo out > ../outside; echo mine > in')
  // Nothing is taken from under their hands.
  expect((await begin('true')).isNew).toBe(true)
  // Completes the name to 'inside' and sends the line.
  await type('side; echo $((6 * 7))\r')
  await expect.poll(seen).toMatch(/[$#] echo out > .*inside; .*\n.*Read-only file system\n42\n[$#] $/)
  expect([existsSync(join(at.home, 'outside')), existsSync(join(at.folder, 'inside'))]).toEqual([false, true])
  // The line is done and the prompt is back, so the agent may have this terminal again; the
  // person's shell is stopped for it.
  const next = await begin('echo agent')
  expect(next.isNew).toBe(false)
  expect((await next.command.ended).text).toBe('agent\n')
  // The command stands behind the prompt that was there already; the last `$ ` is the one that
  // `leave` writes.
  expect(await seen()).toMatch(/42\n[$#] echo agent\nagent\n\$ $/)
})

it('keeps a /tmp for the conversation, of which no other one sees anything', async () => {
  // The folder with mode 0 is there for the end of the test: it must not keep the rest from being
  // removed.
  expect(await run('seq 1 100000 > /tmp/long; mkdir -m 0 /tmp/shut; touch /tmp/shut/in || true')).toBe('')
  const long = await begin('cat /tmp/long')
  await long.command.ended
  expect(await run(`tail -n 1 ${long.command.whole}; ls /tmp | grep -v session`)).toMatch(/^100000\nlong\n/)
  // The person's shell shares the same /tmp, and counts the lines that the agent wrote.
  await type('wc -l /tmp/long\r')
  await expect.poll(seen).toContain('100000 /tmp/long')
  const { terminals } = at.workspaces
  const other = await terminals.begin('thr_2', 'ls /tmp', { folder: at.folder, isFree: false })
  expect((await other.command.ended).text).toBe('session\n')
  // The process id in the name keeps other test runs on this machine out of the count.
  const folders = () =>
    readdirSync(tmpdir()).flatMap((name) =>
      name.startsWith(`ridavuz-tmp-${process.pid}-`) ? readdirSync(join(tmpdir(), name)) : [],
    )
  expect(folders()).toHaveLength(2)
  for (const thread of ['thr_1', 'thr_2']) terminals.forget(thread)
  await expect.poll(folders).toEqual([])
})

it('takes nothing for a task that begins none', async () => {
  await run('true')
  // A lone Escape and the sign of focus begin nothing, and a finished line leads back to the
  // prompt. Only 'half' has no Enter, so the count goes 0, 0, 0, 1.
  for (const keys of ['\x1b', 'echo me\r', '\x1b[I\x1b', 'half']) {
    await type(keys)
    const isHalf = keys === 'half'
    await expect.poll(async () => (await ask('/terminals/running')).terminals.length).toBe(Number(isHalf))
  }
})

it('leaves a server running that the person has put into the background', async () => {
  await run('mkdir copy')
  // The brackets make a subshell: only that one goes to `copy`, while the shell itself stays where
  // it was.
  await type('(cd copy; sleep 600) &\r')
  await expect.poll(seen).toMatch(/\[1\] \d+\n[$#] $/)
  // Whoever wants to remove a folder hears also where it has gone since.
  const running = { name: 'Agent', folders: expect.arrayContaining([at.folder, join(at.folder, 'copy')]) }
  await expect.poll(async () => (await ask('/terminals/running')).terminals).toMatchObject([running])
  // The prompt is back, but its sign tells of one job, so the terminal still counts as busy.
  expect((await begin('true')).isNew).toBe(true)
  await type('kill %1; wait\r')
  await expect.poll(seen).toMatch(/Terminated[^\n]*\n[$#] $/)
  // The number of jobs comes only with a prompt, so Enter asks for a fresh one.
  await type('\r')
  await expect.poll(async () => (await begin('true')).isNew).toBe(false)
})

it('lets nothing in once the conversation may do less than what runs there', async () => {
  await at.workspaces.trust.set(at.folder, true)
  posture = 'full_access'
  await run('true')
  await type('sleep 600\r')
  posture = 'ask'
  // The refusal also stops the person's shell, which was started with more freedom.
  expect(await type('x')).toMatchObject({ status: 403, error: { code: 'terminal_posture_changed' } })
  // Refused with 403 until that shell is gone, and a refused line isn't typed, so it runs just
  // once. The first that gets through opens a new shell behind the fence.
  await expect.poll(async () => (await type('echo > ../outside; echo done\r')).status).toBe(200)
  await expect.poll(seen).toMatch(/Read-only file system\ndone/)
})

it('keeps the width of a command to its end, and ends when told to', async () => {
  const script = 'tput cols; : > ready; while [ -e ready ]; do sleep 0.05; done; tput cols'
  const { command } = await begin(script)
  await expect.poll(() => existsSync(join(at.folder, 'ready'))).toBe(true)
  expect(await ask('/resize', { rows: 20, cols: 130 }, await first())).toMatchObject({ rows: 20, cols: 130 })
  // The first terminal is busy, so this runs in a second one and lets the loop end.
  await run('rm ready')
  // Started at 120 columns, and still 120 after the change to 130; the next command has the new
  // width.
  expect((await command.ended).text).toBe('120\n120\n')
  expect(await run('tput cols')).toBe('130\n')
  const last = await begin('sleep 600')
  expect(await ask('/kill', {}, await first())).toMatchObject({ killed: true })
  expect((await last.command.ended).how).toBe('stopped')
  expect((await list())[0]).toMatchObject({ running: false })
  expect(await type('x')).toMatchObject({ status: 409, error: { code: 'terminal_exited' } })
  // The ended terminal counts as busy for good, but the second one, from `rm ready`, is free.
  expect((await begin('true')).isNew).toBe(false)
})

it('gives all that it keeps to who begins to look, and what follows by its numbers', () => {
  const log = createLog(100)
  const enter = '\x1b[?1049h'
  log.write(Buffer.from(`older\r\n$ vi ä\r\n${enter}`))
  for (let n = 0; n < 1000; n++) log.write(Buffer.from(`${n}\n`))
  // The length of 1 has no effect at cursor 0. The limit of 100 bytes holds for the numbered
  // pieces, not for this text, so the start is still there.
  const all = log.read(0, 1)
  expect([all.gap, all.data.toString().slice(0, 29)]).toEqual([false, `older\r\n$ vi ä\r\n${enter}0\n1\n2\n`])
  // The last four bytes are '999\n', and two of them are asked for.
  expect(log.read(all.next - 4, 2)).toMatchObject({ next: all.next - 2, gap: false, data: Buffer.from('99') })
  // Byte 1 is long gone: reading starts at the oldest of the 100 bytes kept, and `gap` tells of
  // it.
  expect(log.read(1, 1000)).toMatchObject({ next: all.next, gap: true })
  // A cursor past the end is drawn back to it and gets no data.
  expect(log.read(all.next + 9, 9)).toMatchObject({ offset: all.next, next: all.next, gap: false })
  log.write(Buffer.from('\x1b[!p\x1b[?1047l\r\n$ '))
  // Leaving the other page drops the thousand lines drawn on it; what stood before it stays.
  expect(log.read(0, 1).data.toString()).toBe('older\r\n$ vi ä\r\n\r\n$ ')
  log.clear()
  // Clearing keeps the line that the cursor stands in, here the prompt.
  expect(log.read(0, 1)).toMatchObject({ gap: false, data: Buffer.from('$ ') })
})
