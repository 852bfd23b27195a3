import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { engineChildEnv } from './childEnvironment.ts'
import { locateEngineExecutable } from './executable.ts'
import { noEngineServices } from './needs.ts'
import { engineRuntimeDir } from './runtimeFolder.ts'
import { createRealWorld } from './testing/world.ts'

function place(folder: string, prints: string) {
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'ridavuz'), `#!/bin/sh\necho '${prints}'\n`)
  chmodSync(join(folder, 'ridavuz'), 0o755)
  return { path: join(folder, 'ridavuz') }
}

test('the Engine is found beside the host, or where its name stands for the real one', async () => {
  const { home } = createRealWorld('')
  const [resources, other, real] = ['resources', 'other', 'real'].map((name) => join(home, name)) as [
    string,
    string,
    string,
  ]
  place(other, 'ridavuz, a game')
  const found = place(real, 'ridavuz 0.10.5 (dev)')
  const environment = { HOME: home, PATH: `relative:${other}:${real}` }
  const build = { packaged: false, resources }
  expect(await locateEngineExecutable(environment, build)).toEqual(found)
  expect(await locateEngineExecutable(environment, { ...build, packaged: true })).toEqual({ error: 'missing' })
  const own = place(join(resources, 'bin'), 'anything')
  expect(await locateEngineExecutable(environment, build)).toEqual(own)
  expect(await locateEngineExecutable(environment, { ...build, packaged: true })).toEqual(own)
  const named = { ...environment, RIDAVUZ_ENGINE_BIN: join(home, 'none') }
  expect(await locateEngineExecutable(named, build)).toEqual({ error: 'explicit-missing' })
  expect(await locateEngineExecutable(named, { ...build, packaged: true })).toEqual(own)
})

test.each([
  [{ RIDAVUZ_RUNTIME_DIR: 'here' }, 'project/here'],
  [{ RIDAVUZ_RUNTIME_DIR: ' ', BRELLUM_RUNTIME_DIR: '/x' }, 'home/.ridavuz/tasks/runtime'],
  [{ BRELLUM_RUNTIME_DIR: 'older' }, 'project/older'],
  [{ RIDAVUZ_TASKS_DIR: '', BRELLUM_TASKS_DIR: 'tasks' }, 'project/tasks/runtime'],
  [{ RIDAVUZ_HOME: ' ~/own ' }, 'home/own/tasks/runtime'],
  [{ RIDAVUZ_HOME: 'relative' }, 'home/.ridavuz/tasks/runtime'],
  [{}, 'home/.ridavuz/tasks/runtime'],
])('with %o the conversations lie in %s', (environment, expected) => {
  const { folder, home } = createRealWorld('')
  expect(engineRuntimeDir(folder, { HOME: home, ...environment })).toBe(join(home, '..', expected))
})

test('conversations of the older program are taken over until there are own ones', () => {
  const { folder, home } = createRealWorld('')
  mkdirSync(join(home, '.brellum/tasks'), { recursive: true })
  expect(engineRuntimeDir(folder, { HOME: home })).toBe(join(home, '.brellum/tasks/runtime'))
  mkdirSync(join(home, '.ridavuz/tasks'), { recursive: true })
  expect(engineRuntimeDir(folder, { HOME: home })).toBe(join(home, '.ridavuz/tasks/runtime'))
})

test('an Engine’s environment: the host’s, whole paths, and what other services add', () => {
  const { home } = createRealWorld('')
  mkdirSync(join(home, 'computer-use/bin'), { recursive: true })
  writeFileSync(join(home, 'computer-use/bin/node'), '', { mode: 0o755 })
  const services = { ...noEngineServices, engineEnvironment: [() => ({ A: '1', B: '1' }), () => ({ B: '2' })] }
  const environment = { PATH: '/bin', RIDAVUZ_RUNTIME_DIR: 'here', RIDAVUZ_ENGINE_TOKEN: 'key', B: '0' }
  expect(engineChildEnv({ environment, build: { packaged: false, resources: home }, services })).toEqual({
    PATH: `${home}/computer-use/bin:/bin`,
    RIDAVUZ_RUNTIME_DIR: join(process.cwd(), 'here'),
    A: '1',
    B: '2',
  })
})
