import { existsSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { runtimeFolder } from '#engine/store/folder.ts'
import { createWorkspaces } from './workspaces.ts'

const home = realpathSync(mkdtempSync(join(tmpdir(), 'ridavuz-own-')))
afterAll(() => rmSync(home, { recursive: true }))

it.each([
  [undefined, '.ridavuz'],
  [' ', '.ridavuz'],
  [' ~/own ', 'own'],
  [join(home, 'named'), 'named'],
  ['relative', '.ridavuz'],
  ['~other/own', '.ridavuz'],
])('with RIDAVUZ_HOME=%j trust lies beside the store, and never in the open folder', async (named, expected) => {
  const environment = { HOME: home, RIDAVUZ_HOME: named }
  const runtime = runtimeFolder(environment)
  expect(runtime).toBe(join(home, expected, 'tasks/runtime'))
  const trusted = join(home, expected, 'trusted-folders')
  rmSync(trusted, { recursive: true, force: true })
  await createWorkspaces({ environment, keys: {}, runtime }).trust.set('/some/folder', true)
  expect(existsSync(trusted)).toBe(true)
})
