/*
 * Runs the connector handlers in a made-up world with an Engine, a window and a clock that the
 * test moves. The first tests follow tokens from the command to the encrypted file and to the
 * environment that Engines get. The others put a shell script in place of the Engine's program and
 * follow a sign-in through start, status and cancel. Files beside that script are how the two
 * sides signal each other.
 */
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createConnectorWorld } from './testing/world.ts'

const crm = { name: 'crm', url: 'https://crm.test/mcp' }
/** The Engine makes it from the name as well. */
const variable = 'RIDAVUZ_MCP_TOKEN_9261CEEF0B96'

test('a token lies encrypted, reaches Engines alone, and is locked again after a restart', async () => {
  const { token, given, restart, userData, engine, applied } = await createConnectorWorld({
    servers: [crm, { name: 'docs', url: 'https://docs.test' }],
  })
  const file = join(userData, 'connectors', 'tokens.bin')
  expect(await token('has', 'crm')).toEqual({ ok: true, saved: false, locked: false, applied: 'none' })
  // Both are saved at once, and neither may overwrite the other in the file they share.
  const both = await Promise.all([token('set', 'crm', 'secret one'), token('set', 'docs', 'secret two')])
  expect(both).toEqual(Array(2).fill({ ok: true, saved: true, locked: false, applied: 'now' }))
  expect(engine.servers[0]!.bearer_token_env_var).toBe(variable)
  expect(Object.values(given())).toEqual(['secret one', 'secret two'])
  expect(readFileSync(file, 'utf8')).not.toContain('secret')

  restart()
  // After a restart a token counts as locked and not as saved. Once crm has been unlocked, docs
  // reads as saved but still locked, and Engines get the token of crm alone.
  expect(await token('has', 'crm')).toMatchObject({ saved: false, locked: true })
  expect(given()).toEqual({})
  applied.next = 'later'
  expect(await token('unlock', 'crm')).toEqual({ ok: true, saved: true, locked: false, applied: 'later' })
  expect(given()).toEqual({ [variable]: 'secret one' })
  expect(await token('has', 'docs')).toMatchObject({ saved: true, locked: true })

  await token('clear', 'docs')
  expect(engine.servers[1]!.bearer_token_env_var).toBeNull()
  // The connector is gone from the Engine's list, yet its token can still be cleared. With the
  // last token the file goes too.
  engine.servers.shift()
  expect(await token('clear', 'crm')).toEqual({ ok: true, saved: false, locked: false, applied: 'none' })
  expect(existsSync(file)).toBe(false)
  expect(given()).toEqual({})
})

test('a token is kept only for a connector that can use it, in a folder that is still shown', async () => {
  const { token, window, engines, project, clock, userData, logged } = await createConnectorWorld({
    servers: [{ name: 'local', command: 'x' }, { ...crm, name: 'theirs', writable: false }, crm],
  })
  // The first has a command and no address, the second can't be written, and the third isn't in
  // the list.
  for (const server of ['local', 'theirs', 'none']) expect((await token('set', server, 'secret')).ok).toBe(false)

  engines.of(project).becomes({ state: 'starting' })
  // The command waits for the Engine to be ready. The window changes its folder meanwhile, so
  // nothing may be saved once the wait is over.
  const waiting = token('set', 'crm', 'secret')
  await clock.advance(10_000)
  window.folder = 'elsewhere'
  engines.of(project).becomes({ state: 'ready' })
  expect((await waiting).ok).toBe(false)
  expect(existsSync(join(userData, 'connectors', 'tokens.bin'))).toBe(false)

  expect(logged).toEqual([])
})

/** Stands for the Engine's program: says what the Engine says, and ends as it is told to. */
async function createSignIn(script: string) {
  const world = await createConnectorWorld({
    servers: [crm, { name: 'local', command: 'x' }],
    environment: { PATH: process.env.PATH },
  })
  const program = join(world.root, 'ridavuz')
  // Each run appends its arguments to the file started before the script goes on, which shows
  // whether and how the program was called.
  writeFileSync(program, `#!/bin/sh\necho "$@" >> ${world.root}/started\n${script}\n`)
  chmodSync(program, 0o755)
  world.environment.RIDAVUZ_ENGINE_BIN = program
  return {
    ...world,
    started: () => (existsSync(join(world.root, 'started')) ? readFileSync(join(world.root, 'started'), 'utf8') : ''),
    until: (state: string) =>
      vi.waitFor(async () => expect(await world.signIn('status', 'crm')).toMatchObject({ state })),
  }
}

const says = String.raw`printf '\033[1mAuthorize \140crm\140 by opening this URL in your browser:\033[0m\nhttps://crm.test/'; sleep 0.1; printf 'sign?in=1\n'`

test('the page hears the link, and then that the Engine knows of the sign-in', async () => {
  // The script stays alive until the file done exists, so the test decides when the sign-in ends
  // with code 0.
  const { signIn, started, until, engine, root } = await createSignIn(
    `${says}; while [ ! -e "$(dirname "$0")/done" ]; do sleep 0.05; done`,
  )
  // A connector with a command has nothing to sign in to: it fails before any program is started.
  expect(await signIn('start', 'local')).toEqual({ state: 'failed' })
  expect(started()).toBe('')
  expect(await signIn('start', 'crm')).toEqual({ state: 'waiting', url: 'https://crm.test/sign?in=1' })
  expect(started()).toBe('mcp login crm\n')
  writeFileSync(join(root, 'done'), '')
  await until('connected')
  expect(engine.changes).toEqual([['POST', '/v1/config/reload', {}]])
})

test('a sign-in ends when the person gives up, when it fails, and when it names no page', async () => {
  const given = await createSignIn(`${says}; echo $$ > "$(dirname "$0")/pid"; sleep 60`)
  await given.signIn('start', 'crm')
  // An empty file gives 0, which rejects, so waitFor tries again until the pid has been written.
  const pid = await vi.waitFor(() => Number(readFileSync(join(given.root, 'pid'), 'utf8')) || Promise.reject())
  expect(await given.signIn('cancel', 'crm')).toEqual({ state: 'idle' })
  // Signal 0 stops nothing and throws once the process is gone.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow())
  // The exit of the stopped program must not turn idle into failed.
  expect(await given.signIn('status', 'crm')).toEqual({ state: 'idle' })

  const failing = await createSignIn('exit 1')
  expect(await failing.signIn('start', 'crm')).toEqual({ state: 'failed' })
  expect(failing.logged).toEqual(['mcp sign-in: exit 1'])

  const silent = await createSignIn('sleep 60')
  const answer = silent.signIn('start', 'crm')
  // Time is moved only once the program runs, because the limit for the link starts counting after
  // the launch.
  await vi.waitFor(() => expect(silent.started()).not.toBe(''))
  await silent.clock.advance(20_000)
  expect(await answer).toEqual({ state: 'failed' })
})
