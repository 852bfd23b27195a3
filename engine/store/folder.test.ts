import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { runtimeFolder } from './folder.ts'

const home = mkdtempSync(join(tmpdir(), 'ridavuz-home-'))
afterAll(() => rmSync(home, { recursive: true }))

it.each([
  [{ RIDAVUZ_RUNTIME_DIR: '/a', RIDAVUZ_TASKS_DIR: '/b' }, '/a'],
  [{ RIDAVUZ_RUNTIME_DIR: ' ', BRELLUM_RUNTIME_DIR: '/x', RIDAVUZ_TASKS_DIR: '/b' }, '/b/runtime'],
  [{ RIDAVUZ_TASKS_DIR: '', BRELLUM_TASKS_DIR: '/c' }, '/c/runtime'],
  [{ RIDAVUZ_HOME: ' ~/own ' }, `${home}/own/tasks/runtime`],
  [{ RIDAVUZ_HOME: 'relative' }, `${home}/.ridavuz/tasks/runtime`],
  [{}, `${home}/.ridavuz/tasks/runtime`],
])('with %o the store lies in %s', (environment, folder) => {
  expect(runtimeFolder({ HOME: home, ...environment })).toBe(folder)
})

it('takes over the store of the older name until there is an own one', () => {
  mkdirSync(join(home, '.brellum/tasks'), { recursive: true })
  expect(runtimeFolder({ HOME: home })).toBe(join(home, '.brellum/tasks/runtime'))
  mkdirSync(join(home, '.ridavuz/tasks'), { recursive: true })
  expect(runtimeFolder({ HOME: home })).toBe(join(home, '.ridavuz/tasks/runtime'))
})
