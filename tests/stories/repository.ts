/** A person at their checkout of a repository at a code host, with a model behind the agent. */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { onTestFinished } from 'vitest'
import { startCodeHost } from '../codeHost/codeHost.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import type { Hands } from '../helpers/hands.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

/** `plays`: what the model does when it hears some words. `settings` join the person's own of git. */
export async function sitDownAtRepository({
  files = {} as Record<string, string>,
  plays = {} as Record<string, string>,
  settings = '',
} = {}) {
  const host = startCodeHost()
  onTestFinished(host.close)
  const remote = host.createRepository('ada/engine', { 'README.md': 'Engine\n', ...files })
  const service = await startModelService({ plays })
  onTestFinished(service.end)
  const place = placeForTest()
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  writeFileSync(join(place.root, '.gitconfig'), settings)
  const environment = {
    ...place.environment,
    PATH: host.pathBefore(place.environment['PATH']),
    RIDAVUZ_REVIEW_ACTION: 'harbor/review',
  }
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', args, { cwd: folder, env: environment, encoding: 'utf8', stdio: 'pipe' }).trim()
  git(place.root, 'clone', '-q', remote.url, place.folder)
  // The agent's commands don't see the person's own settings: these lie in a temporary folder here.
  git(place.folder, 'config', 'user.name', 'Ada')
  git(place.folder, 'config', 'user.email', 'ada@example.com')
  const application = await startForTest(place, { environment })
  const window = windowOf(application.page)
  await window.trust()
  return {
    remote,
    place,
    git,
    application,
    window,
    treeOf: (name: string) => join(place.folder, '.ridavuz/worktrees', name),
  }
}

/** By the command for it; the conversation in it is open afterwards. */
export async function newWorktree(hands: Hands, { page }: MainWindow, branch: string, base?: string) {
  await page.keyboard.press('Control+K')
  await page.getByRole('combobox').fill('New workspace')
  await page.getByRole('option', { name: 'New workspace' }).first().waitFor()
  await page.keyboard.press('Enter')
  await page.locator('[data-workspace-branch]').fill(branch)
  if (base) {
    await hands.press(page.locator('[data-workspace-base]'))
    await page.getByRole('option', { name: base, exact: true }).click()
  }
  await hands.press(page.locator('[data-workspace-create]'))
  await page.locator('[data-branch-pill]').filter({ hasText: branch }).waitFor()
}

/** The part of the review in which the work is finished. */
export function wayHomeOf(page: Page, hands: Hands) {
  const card = page.getByRole('region', { name: 'Finish this work' })
  const dialog = page.getByRole('dialog')
  const step = (name: string) => card.getByRole('button', { name, exact: true })
  return {
    card,
    dialog,
    step,
    async open() {
      await page.bringToFront()
      await page.keyboard.press('Control+Shift+G')
      await card.waitFor()
    },
    /** Asks for a step, and agrees once `fill` has said what is to be said. */
    async take(name: string, said: string | RegExp, fill = async () => {}) {
      await hands.press(step(name))
      await dialog.waitFor()
      await fill()
      await hands.press(dialog.locator('[data-integrate-confirm]:not([data-disabled])'))
      await card.getByText(said).waitFor()
    },
  }
}
