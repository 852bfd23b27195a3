/** Every room of the window, as axe sees it in the dark, and with the colours that a system forces on it. */
import { readFileSync } from 'node:fs'
import type { Locator, Page } from 'playwright'
import { expect, test } from 'vitest'
import { addToolServer } from '../helpers/connectors.ts'
import { keyboard } from '../helpers/hands.ts'
import { sitDownAtRepository } from './repository.ts'
import { choose, say } from './steps.ts'

const source = readFileSync(new URL('../../node_modules/axe-core/axe.min.js', import.meta.url), 'utf8')

/** What axe calls serious or worse. What stands beside the name of a row describes it, and needn't be in the name. */
async function faultsIn(page: Page, room: string) {
  const rules = { 'target-size': { enabled: true }, 'label-content-name-mismatch': { enabled: false } }
  const found = await page.evaluate(`(async () => {
    if (!window.axe) { ${source} }
    const { violations } = await axe.run({ resultTypes: ['violations'], rules: ${JSON.stringify(rules)} })
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) => nodes.map((node) => id + ': ' + node.html.slice(0, 200) + ' ' + node.failureSummary))
  })()`)
  return (found as string[]).map((fault) => `${room}: ${fault}`)
}

test('no room has what keeps somebody out, and forced colours show what is chosen', async () => {
  const code = '// The first port\nexport const port = 1\n'
  const { application, window } = await sitDownAtRepository({
    files: { 'main.ts': code },
    plays: {
      'Change it': `call read_file {"path":"main.ts"}\nthen\ncall write_file ${JSON.stringify({ path: 'main.ts', content: code.replace('first', 'other') })}\nthen\nsay Changed.`,
    },
  })
  const { page } = window
  await page.emulateMedia({ reducedMotion: 'reduce', colorScheme: 'dark' })
  await addToolServer(await application.engine(), 'clock')
  await say(keyboard, window, 'Change it')
  await keyboard.allow(window)
  await window.answered()

  const faults: string[] = []
  const key = (key: string) => () => page.keyboard.press(key)
  const command = (words: string) => () => choose(page, 'Control+K', words)
  const press = (name: RegExp) => () => keyboard.press(page.getByRole('button', { name }))
  const to = (hash: string) => () => page.evaluate((hash) => void (location.hash = hash), hash)
  const title = (name: string) => page.getByRole('heading', { name, exact: true }).first()
  const rooms: [name: string, enter: () => Promise<unknown>, sign: Locator, leave?: string][] = [
    ['review', key('Control+Shift+G'), page.locator('.cm-added .cm-changedWord').first()],
    ['terminal', key('Control+`'), page.getByRole('textbox', { name: /^Terminal/ }), 'Control+`'],
    ['files', command('Show files'), page.getByRole('treeitem').first()],
    ['editor', command('main.ts'), page.locator('[data-editor-tab]')],
    ['side browser', command('Show browser'), page.locator('[data-browser-tabs]')],
    ['commands', () => keyboard.type(window.composer, '/'), page.getByRole('option').first(), 'Backspace'],
    ['palette', key('Control+K'), page.getByRole('option').first(), 'Escape'],
    ['models', key("Control+'"), page.getByRole('option').first(), 'Escape'],
    ['profile', command('About Vuzez'), page.getByRole('complementary', { name: 'About Vuzez' })],
    ['soul', press(/^Soul/), page.locator('[data-soul-empty]')],
    ['memory', press(/^Memory/), title('About you'), 'Escape'],
    ['full view', key('Control+Shift+H'), page.locator('[data-vuzez-full] canvas'), 'Escape'],
    ['new workspace', command('New workspace'), page.locator('[data-workspace-branch]'), 'Escape'],
    ['report', command('Report a bug'), page.getByRole('textbox', { name: 'Details' }), 'Escape'],
    ...['General', 'Application', 'Appearance', 'Keyboard shortcuts', 'Notifications', 'Models', 'Browser'].map(
      (name): (typeof rooms)[number] => [
        `settings, ${name}`,
        to(`#/settings/${name === 'Keyboard shortcuts' ? 'shortcuts' : name.toLowerCase()}`),
        page.getByRole('dialog').locator(title(name)),
      ],
    ),
    ...['Models', 'Plugins', 'Connectors', 'Skills', 'Hooks'].map((name): (typeof rooms)[number] => [
      `Customize, ${name}`,
      to(`#/customize/${name.toLowerCase()}`),
      title(name),
    ]),
    ['pull requests', to('#/pulls'), title('Pull requests')],
  ]
  for (const [name, enter, sign, leave] of rooms) {
    await enter()
    await sign.waitFor()
    faults.push(...(await faultsIn(page, name)))
    if (leave) await page.keyboard.press(leave)
  }
  expect(faults).toEqual([])

  await page.emulateMedia({ forcedColors: 'active' })
  await to('#/settings/appearance')()
  const ground = (control: Locator) => control.evaluate((control) => getComputedStyle(control).backgroundColor)
  const themes = page.getByRole('dialog').getByRole('group', { name: 'Theme' }).getByRole('button')
  await expect.poll(async () => (await ground(themes.nth(0))) === (await ground(themes.nth(1)))).toBe(false)
}, 300_000)
