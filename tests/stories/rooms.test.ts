/** Every room of the window, as axe sees it in the dark, and with the colours that a system forces on it. */
import { readFileSync } from 'node:fs'
import type { Locator, Page } from 'playwright'
import { expect, test } from 'vitest'
import { addToolServer } from '../helpers/connectors.ts'
import { keyboard } from '../helpers/hands.ts'
import { windowOf } from '../helpers/window.ts'
import { sitDownAtRepository } from './repository.ts'
import { choose, say, sitDown } from './steps.ts'

interface Axe {
  run(options: object): Promise<{
    violations: { id: string; impact: string; nodes: { element: Element; html: string; failureSummary: string }[] }[]
  }>
}

/**
 * Kept as text, because it has to run in the page and not in the test's own process.
 */
const source = readFileSync(new URL('../../node_modules/axe-core/axe.min.js', import.meta.url), 'utf8')

/** What axe calls serious or worse. What a control shows beside its name may be its description instead. */
async function faultsIn(page: Page, room: string) {
  // This function runs in the page and sees nothing of the file around it, so its helper stands
  // inside. Only strings come back, as elements can't leave the page.
  const found = await page.evaluate(async () => {
    const { axe } = globalThis as unknown as { axe: Axe }
    // axe leaves this rule off unless it is asked for.
    const rules = { 'target-size': { enabled: true } }
    // elementRef hands over the elements themselves, which saysAll needs to read their labels.
    const { violations } = await axe.run({ resultTypes: ['violations'], elementRef: true, preload: false, rules })

    // True if each piece of text in the control is also told by its label or by an element that
    // names or describes it. A button labelled "Remove quay" that shows "quay" passes; with a "3"
    // beside it, it passes only if that "3" lies in such an element. Without an aria-label even
    // blank text has to lie in one. A control without text passes.
    function saysAll(control: Element) {
      const told = [...(control.ariaLabelledByElements ?? []), ...(control.ariaDescribedByElements ?? [])]
      const texts = document.createTreeWalker(control, NodeFilter.SHOW_TEXT)
      while (texts.nextNode()) {
        const text = texts.currentNode
        if (!control.ariaLabel?.includes(text.nodeValue!.trim()) && !told.some((one) => one.contains(text)))
          return false
      }
      return true
    }
    // One violation may cover many elements, and each becomes a line of its own. The exception
    // applies to a single rule; for the others the element isn't looked at again.
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) =>
        nodes
          .filter(({ element }) => id !== 'label-content-name-mismatch' || !saysAll(element))
          .map(({ html, failureSummary }) => `${id}: ${html.slice(0, 200)} ${failureSummary}`),
      )
  })
  return found.map((fault) => `${room}: ${fault}`)
}

/**
 * The sign shows that one has arrived. The key to leave is given where a room has to be closed
 * before the next; without it the room stays open.
 */
type Room = [name: string, enter: () => Promise<unknown>, sign: Locator, leave?: string]

/**
 * The first four answer functions that do nothing until they are called, so a list of rooms can be
 * written down before any is entered.
 */
const waysIn = (page: Page) => ({
  key: (key: string) => () => page.keyboard.press(key),
  command: (words: string) => () => choose(page, 'Control+K', words),
  press: (name: string | RegExp) => () => keyboard.press(page.getByRole('button', { name }).first()),
  to: (hash: string) => () => windowOf(page).go(hash),
  title: (name: string) => page.getByRole('heading', { name, exact: true }).first(),
})

/**
 * Rooms are entered in the order of the list and may build on each other: one without a key to
 * leave is where the next begins. Faults are gathered to the end, so one run names them for every
 * room it reached.
 */
async function expectNoFaults(page: Page, rooms: Room[]) {
  await page.emulateMedia({ reducedMotion: 'reduce', colorScheme: 'dark' })
  // Once is enough as long as no room loads the page anew; a reload would take axe away.
  await page.evaluate(source)
  const faults: string[] = []
  for (const [name, enter, sign, leave] of rooms) {
    await enter()
    await sign.waitFor()
    faults.push(...(await faultsIn(page, name)))
    if (!leave) continue
    await page.keyboard.press(leave)
    // The next words would go into what is closing.
    await sign.waitFor({ state: 'hidden' })
  }
  expect(faults).toEqual([])
}

test('nothing in a conversation and beside it keeps somebody out', async () => {
  // The model changes a single word, "first" to "other", which gives the review a changed word to
  // wait for.
  const code = '// The first port\nexport const port = 1\n'
  const { window } = await sitDownAtRepository({
    files: { 'main.ts': code },
    plays: {
      'Change it': `call read_file {"path":"main.ts"}\nthen\ncall write_file ${JSON.stringify({ path: 'main.ts', content: code.replace('first', 'other') })}\nthen\nsay Changed.`,
    },
  })
  const { page } = window
  await say(keyboard, window, 'Change it')
  await keyboard.allow(window)
  await window.answered()

  const { key, command, press, title } = waysIn(page)
  // The order matters: Soul and Memory are pressed in the profile that the entry before them
  // opened. The Backspace after the commands also takes the slash out of the composer again.
  await expectNoFaults(page, [
    ['commands', () => keyboard.type(window.composer, '/'), page.getByRole('option').first(), 'Backspace'],
    ['review', key('Control+Shift+G'), page.locator('.cm-added .cm-changedWord').first()],
    ['terminal', key('Control+`'), page.getByRole('textbox', { name: /^Terminal/ }), 'Control+`'],
    ['files', command('Show files'), page.getByRole('treeitem').first()],
    ['editor', command('main.ts'), page.locator('[data-editor-tab]')],
    ['side browser', command('Show browser'), page.locator('[data-browser-tabs]')],
    ['palette', key('Control+K'), page.getByRole('option').first(), 'Escape'],
    ['models', key("Control+'"), page.getByRole('option').first(), 'Escape'],
    ['profile', command('About Vuzez'), page.getByRole('complementary', { name: 'About Vuzez' })],
    ['soul', press(/^Soul/), page.locator('[data-soul-empty]')],
    ['memory', press(/^Memory/), title('About you'), 'Escape'],
    ['full view', key('Control+Shift+H'), page.locator('[data-vuzez-full] canvas'), 'Escape'],
    ['new workspace', command('New workspace'), page.locator('[data-workspace-branch]'), 'Escape'],
    ['report', command('Report a bug'), page.getByRole('textbox', { name: 'Details' }), 'Escape'],
  ])
}, 240_000)

test('no place and no setting keeps somebody out, and forced colours show what is chosen', async () => {
  const { application, window } = await sitDown(keyboard)
  const { page } = window
  await addToolServer(await application.engine(), 'clock')
  await say(keyboard, window, 'list')
  await window.answered()
  const { press, to, title } = waysIn(page)
  // The address is the name in small letters, "General" to #/settings/general, except for the
  // shortcuts. Headings of settings are looked for inside the dialog, as "Models" is also a room
  // of Customize. The quick look, catching up and the fleet are reached from "all work", and the
  // new automation from "automations", so these stay together.
  await expectNoFaults(page, [
    ...['General', 'Application', 'Appearance', 'Keyboard shortcuts', 'Notifications', 'Models', 'Browser'].map(
      (name): Room => [
        `settings, ${name}`,
        to(`#/settings/${name === 'Keyboard shortcuts' ? 'shortcuts' : name.toLowerCase()}`),
        page.getByRole('dialog').locator(title(name)),
      ],
    ),
    ...['Models', 'Plugins', 'Connectors', 'Skills', 'Hooks'].map(
      (name): Room => [`Customize, ${name}`, to(`#/customize/${name.toLowerCase()}`), title(name)],
    ),
    ['Customize, Ossels', to('#/customize/ossels'), page.getByRole('button', { name: 'New vuzez' }).first()],
    ['new specialist', press('New vuzez'), page.getByRole('dialog').getByRole('textbox').first(), 'Escape'],
    ['pull requests', to('#/pulls'), title('Pull requests')],
    ['command center', to('#/command'), title('Coding agents')],
    ['all work', to('#/work'), page.locator('[data-work-open]').first()],
    ['a look inside', press('Take a quick look'), page.locator('[data-work-peek]')],
    ['catching up', press('Catch up'), page.locator('[data-catch-up]')],
    ['the fleet', press('Fleet'), page.locator('[data-work-coordinator]')],
    ['automations', to('#/automations'), title('Automations')],
    ['new automation', press('New automation'), page.getByRole('textbox', { name: 'Instructions' })],
  ])

  await page.emulateMedia({ forcedColors: 'active' })
  // The first call makes the way in, the second goes there.
  await to('#/settings/appearance')()
  const ground = (control: Locator) => control.evaluate((control) => getComputedStyle(control).backgroundColor)
  const themes = page.getByRole('dialog').getByRole('group', { name: 'Theme' }).getByRole('button')
  // If both had the same background, nothing in it would tell the chosen theme from the other.
  // Polled, as the colours may change a moment after the dialog opens.
  await expect.poll(async () => (await ground(themes.nth(0))) === (await ground(themes.nth(1)))).toBe(false)
}, 240_000)
