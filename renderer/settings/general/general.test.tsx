/*
 * Works the general settings page in a browser, against a test engine whose schema has three keys.
 * Each test opens the window at an address, uses the controls by the names a person sees, and
 * checks the page, the writes the engine recorded or the values the renderer reads back.
 * `expect.element` and `expect.poll` try again until the page has caught up, so the plain `expect`
 * calls come only after such a wait.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { readMidTurnEnter, readSendKey } from '#renderer/composer/box/preferences.ts'
import { readInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { randomWorkspaceBranch } from '#renderer/foundation/workspace/branches.ts'
import { openSettingsWindow, shownRows } from '#renderer/settings/testing/settings.tsx'

/**
 * What is missing matters as much as what is here: without entries for 'allow_shell' and
 * 'default_mode' those rows must not appear.
 */
const schema = [
  { key: 'permission_posture', default: 'ask', options: [{ value: 'ask' }, { value: 'accept-edits' }] },
  { key: 'auto_compact', default: 'true' },
  { key: 'auto_compact_threshold_percent', default: '80' },
]
/**
 * Without `exact` a name also matches as part of a longer one, so 'Reset' would find 'Reset to 80
 * %' too.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('only what this Engine can has a row, and what this computer keeps applies at once', async () => {
  openSettingsWindow({ at: '/general', schema })
  await expect.element(page.getByRole('combobox', { name: 'On this computer' })).toHaveTextContent('Ask first')
  // The first two lack a schema entry; the provider's row depends on `search_third_party` in the
  // config instead.
  for (const id of ['allow_shell', 'default_mode', 'search_provider']) expect(shownRows()).not.toContain(id)

  await page.getByText('Everyday work').click()
  await button('Queue it').click()
  await expect.element(page.getByText(/^Enter queues it .* Ctrl\+Enter guides the reply/)).toBeVisible()
  // Moves both actions one key along: queueing goes from Enter to Ctrl+Enter, and guiding from
  // Ctrl+Enter to Ctrl+Shift+Enter.
  await button('Ctrl+Enter').click()
  await expect.element(page.getByText(/^Ctrl\+Enter queues it .* Ctrl\+Shift\+Enter guides/)).toBeVisible()
  // Read from where the choices are kept, not from the page, to show that no saving step is
  // needed.
  expect([readInterfaceLayout(), readMidTurnEnter(), readSendKey()]).toEqual(['knowledge', 'queue', 'mod-enter'])
})

test('when sessions are made shorter is a number between 10 and 100, while they are', async () => {
  const { engine } = openSettingsWindow({ at: '/general?row=auto_compact', schema })
  const percent = page.getByRole('textbox', { name: 'Make room at' })
  await userEvent.fill(percent, '9')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Enter a whole number from 10 to 100.')).toBeVisible()
  // In range but not whole, where the 9 before it was whole but out of range; both get the same
  // message.
  await userEvent.fill(percent, '85.5')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Enter a whole number from 10 to 100.')).toBeVisible()
  // The percent sign is accepted and dropped, so '85' is what gets written.
  await userEvent.fill(percent, '85%')
  await userEvent.keyboard('{Enter}')
  await button('Reset to 80 %').click()
  await expect.element(percent).toHaveValue('80')
  await expect.element(percent).toHaveFocus()
  // Two writes and no more: neither 9 nor 85.5 reached the engine.
  expect(engine.written).toEqual(['85', '80'].map((value) => `auto_compact_threshold_percent=${value}`))
  await page.getByRole('switch', { name: 'Make room automatically' }).click()
  await expect.element(percent).not.toBeInTheDocument()
})

test('a refused number gives way to the one that holds', async () => {
  const { engine } = openSettingsWindow({ at: '/general?row=auto_compact', schema })
  const percent = page.getByRole('textbox', { name: 'Make room at' })
  // Refusal starts once the window has been opened, and 70 is within range, so the complaint comes
  // from the engine and not from the field.
  engine.refuses = true
  await userEvent.fill(percent, '70')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Read only.').first()).toBeVisible()
  await expect.element(percent).toHaveValue('80')
})

test('a search for what is folded away shows it', async () => {
  const { search } = openSettingsWindow({ at: '/general', schema })
  await expect.element(page.getByText('Ask first')).toBeVisible()
  // The word is a search term of the sandbox row, which is marked advanced, and not of the
  // permission row, which therefore has to go.
  await search.fill('isolation')
  await expect.element(page.getByText('Keys and credentials')).toBeVisible()
  expect(shownRows()).not.toContain('permission_posture')
})

test('who searches the web for agents can be chosen, unless it is set elsewhere; Default asks again', async () => {
  const { world, engine } = openSettingsWindow({ at: '/general', schema })
  const { answer } = world
  let config: Record<string, unknown> = { search_third_party: 'on', search_third_party_source: 'config' }
  // Answers only the config request and passes the rest to the answer kept above. It reads
  // `config` at each request, so a later assignment changes what the next one gets.
  world.answer = (line, request) => (line === 'GET /v1/config' ? ok(config) : answer(line, request))
  // The window was opened with the earlier answers; the focus event makes it ask for the config
  // anew.
  dispatchEvent(new Event('focus'))
  await expect.element(page.getByText('On · Saved')).toBeVisible()
  // Replaced before the click, so that the config fetched after the write already tells of the
  // default.
  config = {
    ...{ search_third_party: 'ask', search_third_party_source: 'default', search_provider: 'own' },
    search_provider_source: 'env override',
  }
  await button('Default').click()
  await expect.element(page.getByText('Ask first · Default')).toBeVisible()
  // Picking 'Default' is written as 'ask', since the setting has no value called default.
  expect(engine.written).toEqual(['search_third_party=ask'])
  const provider = page.getByRole('combobox', { name: 'Search provider' })
  await expect.element(provider).toHaveTextContent('own')
  await expect.element(provider).toBeDisabled()
})

test('what new branches begin with is a name that git takes', async () => {
  openSettingsWindow({ at: '/general?row=branch_prefix', schema })
  const prefix = page.getByRole('textbox', { name: 'Branch prefix' })
  await userEvent.fill(prefix, 'team//x')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(/^Use letters, digits/)).toBeVisible()
  // The refused prefix was not kept, so new branches still begin with the old one.
  expect(randomWorkspaceBranch()).toMatch(/^ridavuz\//)
  await userEvent.fill(prefix, 'team/feature.x')
  await userEvent.keyboard('{Enter}')
  // Polled because the new prefix may take a moment to be kept. The slash and dot inside it
  // survive, and six hex digits follow.
  await expect.poll(randomWorkspaceBranch).toMatch(/^team\/feature\.x\/[0-9a-f]{6}$/)
  await button('Reset').click()
  await expect.element(prefix).toHaveValue('ridavuz')
  await expect.element(prefix).toHaveFocus()
})
