/*
 * Checks where the application's own files lie for different environments, and that paths to them
 * are refused even when somebody works in the home folder around them. Each case passes a made-up
 * environment to the same functions that the workspaces use, so the real home is left alone. The
 * cases share one temporary home, and what an earlier one has written there stays until the end.
 */
import { existsSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { settingsPath } from '#engine/settings/file.ts'
import { runtimeFolder } from '#engine/store/folder.ts'
import { createWorkspaces } from './workspaces.ts'

const home = realpathSync(mkdtempSync(join(tmpdir(), 'ridavuz-own-')))
afterAll(() => rmSync(home, { recursive: true }))

// Blanks are trimmed first, and "~" counts only alone or before a slash. `~other/own` therefore
// stays as it is, is not absolute, and falls back to `.ridavuz` like an empty name.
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
  // Four of the rows end in the same `.ridavuz`, where the file of an earlier row would pass for
  // this one's.
  rmSync(trusted, { recursive: true, force: true })
  await createWorkspaces({ environment, keys: {}, runtime }).trust.set('/some/folder', true)
  expect(existsSync(trusted)).toBe(true)
})

it('keeps the agent from the settings file, wherever it lies and before it is there', async () => {
  // The settings are named by way of the link but looked for by way of the real folder, so they
  // match only if closed places are followed too, even while their last part is missing.
  const link = `${home}-link`
  symlinkSync(home, link)
  try {
    for (const named of [undefined, join(link, 'mine.toml')]) {
      const environment = { HOME: link, RIDAVUZ_CONFIG_PATH: named }
      const { enter } = createWorkspaces({ environment, keys: {}, runtime: runtimeFolder(environment) })
      const path = relative(link, settingsPath(environment))
      for (const there of [false, true]) {
        if (there) writeFileSync(join(home, path), '')
        const found = enter(home).then((inside) => inside.find(path, true))
        await expect(found, `${path} ${there}`).rejects.toMatchObject({ why: 'closed' })
      }
    }
  } finally {
    rmSync(link)
  }
})

it('keeps whoever works in the home folder from what the Vuzez and its specialists go by', async () => {
  const environment = { HOME: home }
  const { enter } = createWorkspaces({ environment, keys: {}, runtime: runtimeFolder(environment) })
  // Nothing lies there yet. Without `true` the answer would be `not_found`, before closed places
  // are looked at.
  const found = (await enter(home)).find('.ridavuz/ossels/default/SOUL.md', true)
  await expect(found).rejects.toMatchObject({ why: 'closed' })
})
