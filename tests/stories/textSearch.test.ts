/** A conversation may work in a copy of the repository. What a person looks for is looked for there. */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes } from '../helpers/hands.ts'
import { windowOf } from '../helpers/window.ts'

test('by text and by pattern, a search finds lines where the conversation works, and opens them', async () => {
  const place = placeForTest()
  // The copy lies inside the project's own folder, so a search that starts from the project could
  // come upon both versions of the file.
  const copy = join(place.folder, '.ridavuz/worktrees/copy')
  const git = (...words: string[]) =>
    execFileSync('git', ['-c', 'user.name=M', '-c', 'user.email=m@example.com', ...words], { cwd: place.folder })
  writeFileSync(join(place.folder, 'tide.ts'), 'const tide = 1\n')
  git('init', '-q')
  git('add', '.')
  git('commit', '-q', '-m', 'First')
  git('worktree', 'add', '-q', copy)
  writeFileSync(join(copy, 'tide.ts'), 'const moon = 2\nconst tide = moon\n')

  const application = await startForTest(place)
  const { page } = application
  const window = windowOf(page)
  await window.trust()
  const engine = await application.engine()
  await engine.say(await engine.begin(copy), 'list')
  await window.reload()
  await window.open('list')

  const found = () => page.locator('mark').allTextContents()
  await page.keyboard.press('Control+Shift+F')
  await focusComes(page.getByRole('textbox', { name: 'Search in files' }))
  await page.keyboard.type('tide')
  await expect.poll(found).toEqual(['tide'])
  await page.getByRole('button', { name: 'Regex' }).click()
  // `fill` replaces the former text. In the copy the pattern fits 'tide = moon' alone; 'const tide
  // = 1' in the project has no 'm' after the equals sign.
  await page.getByRole('textbox', { name: 'Search in files' }).fill('t\\w+ = m\\w+')
  await expect.poll(found).toEqual(['tide = moon'])
  await page.locator('mark').click()
  await page.getByText('Line 2, column 1').waitFor()
})
