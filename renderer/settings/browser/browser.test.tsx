/*
 * Tests the browser page of the settings in a real browser against a host that keeps its
 * preferences in memory. `open` makes such a host, and `show` opens the settings window on it.
 * Tests set `stored.fails` to make calls reject, and read `stored` to see what was really kept.
 * The last test needs no window and calls the rule parser directly.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { BrowserPrefs, BrowserPrefsPatch } from '#core/records/browser.ts'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { openSettingsWindow, shownRows } from '#renderer/settings/testing/settings.tsx'
import { parseRuleLines } from './rules.ts'

/**
 * Each call makes its own `stored`, so no test sees what another one has saved.
 */
function open(agentRules: BrowserPrefs['agentRules'] = { allow: [], deny: [] }) {
  const stored = {
    prefs: { openLinksIn: 'external', downloadDir: '/home/ada/Downloads', agentRules } as BrowserPrefs,
    /** What the host can't do now. */
    fails: '',
    cleared: 0,
  }
  // Looks at `fails` when it is called, so a test can break and mend the host while the window is
  // open. With `clear` in it, `clearData` rejects while `get` still answers.
  const unless = async (what: string) => {
    if (stored.fails.includes(what)) throw new Error('Disk full')
    return stored.prefs
  }
  const browserPrefs: HostApi['browserPrefs'] = {
    get: () => unless('get'),
    // The check comes first, so a failed save leaves the preferences as they were. The patch
    // replaces whole fields: `agentRules` is swapped, not merged list by list.
    async set(patch: BrowserPrefsPatch) {
      await unless('set')
      return (stored.prefs = { ...stored.prefs, ...patch })
    },
    chooseDownloadDir: () => unless('choose'),
    // Counts only what went through; a failed attempt adds nothing.
    async clearData() {
      await unless('clear')
      stored.cleared++
      return { cleared: true }
    },
    revealDownload: async () => true,
    // Announces nothing, but has to return a function, since `useBrowserPrefs` calls it when the
    // page goes.
    onChange: () => () => {},
  }
  return {
    stored,
    // Host parts from a test are spread last, so they can add to `browserPrefs` or replace it. The
    // path can't be changed this way.
    show: (more: Parameters<typeof openSettingsWindow>[0] = {}) =>
      openSettingsWindow({ ...more, at: '/browser', host: { browserPrefs, ...more.host } }),
  }
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const notSaved = page.getByText('Couldn’t save this setting. Try again.').first()

it('where links open goes back when it couldn’t be saved', async () => {
  const { stored, show } = open()
  show()
  // The choice may be drawn as radios or as plain buttons; the test accepts both.
  const inside = page.getByRole('radio', { name: 'Built-in browser' }).or(button('Built-in browser'))
  await inside.click()
  // The first save must have arrived before the host is broken, or the failure could hit this
  // click instead of the next.
  await expect.poll(() => stored.prefs.openLinksIn).toBe('builtin')
  stored.fails = 'set'
  await page.getByRole('radio', { name: 'Your usual browser' }).or(button('Your usual browser')).click()
  await expect.element(notSaved).toBeVisible()
  expect(stored.prefs.openLinksIn).toBe('builtin')
})

it('the agent’s use of the browser is switched off here', async () => {
  const { show } = open()
  // The schema has to name `use_browser`: `isRowVisible` hides a row whose setting is missing from
  // a schema that was read.
  const { engine } = show({ schema: [{ key: 'use_browser', default: 'true' }] })
  await page.getByRole('switch', { name: 'Use the browser' }).click()
  await expect.poll(() => engine.written).toEqual(['use_browser=false'])
})

it('browsing data goes only after a question, which stays when that fails', async () => {
  const { stored, show } = open()
  show()
  stored.fails = 'clear'
  await button('Clear browsing data').click()
  // The row's button and the dialog's button have the same name, so the search is limited to the
  // dialog.
  const confirm = page.getByRole('dialog', { name: 'Clear browsing data?' }).getByRole('button', {
    name: 'Clear browsing data',
  })
  await confirm.click()
  await expect.element(notSaved).toBeVisible()
  // The second try uses the same dialog without opening it again, which shows that the failure
  // left it there.
  stored.fails = ''
  await confirm.click()
  await expect.element(confirm).not.toBeInTheDocument()
  expect(stored.cleared).toBe(1)
})

it('the browser’s companion is led to this folder, where there is one', async () => {
  const { show } = open()
  const asked: string[] = []
  let status: 'selected' | 'disconnected' | 'unavailable' = 'selected'
  const chromeTarget = async (command: string) => {
    asked.push(command)
    return { status }
  }
  show({ host: { chromeTarget } })
  // Waits for a row that is there in any case. Before the page is drawn, the absence of
  // `chrome_target` would prove nothing.
  await expect.element(button('Edit')).toBeVisible()
  expect(shownRows()).not.toContain('chrome_target')

  // The call alone wasn't enough for the row; it also takes a host state with `chromeCompanion`
  // set to true.
  show({ host: { chromeTarget }, state: { ...hostState(), chromeCompanion: true } })
  await button('Connect Chrome to this folder').click()
  await expect.element(page.getByText('Connect from Chrome to continue.')).toBeVisible()
  // After `unavailable` the folder stays chosen, so Disconnect can be pressed once more. Only
  // `disconnected` makes the button go.
  status = 'unavailable'
  await button('Disconnect').click()
  await expect.element(page.getByText('Chrome connection is unavailable.')).toBeVisible()
  status = 'disconnected'
  await button('Disconnect').click()
  await expect.element(page.getByText('Running work continues.')).toBeVisible()
  await expect.element(button('Disconnect')).not.toBeInTheDocument()
  expect(asked).toEqual(['connect', 'disconnect', 'disconnect'])
})

it('rules that couldn’t be read are never replaced by empty ones', async () => {
  const { stored, show } = open({ allow: [], deny: ['bank.example'] })
  // Reading fails from the start, so the page doesn't know of `bank.example`. If Save were offered
  // now, it could write empty lists over it.
  stored.fails = 'get'
  show()
  await button('Edit').click()
  await expect.element(notSaved).toBeVisible()
  await expect.element(button('Save rules')).not.toBeInTheDocument()

  stored.fails = ''
  await button('Edit').click()
  await expect.element(page.getByRole('textbox', { name: 'Blocked sites' })).toHaveValue('bank.example')
  const allowed = page.getByRole('textbox', { name: 'Allowed sites' })
  await expect.element(allowed).toHaveFocus()
  // The blank line is skipped and the third is trimmed before it is judged, so the message names
  // it without its leading space.
  await allowed.fill('*.example.com\n\n ftp://example.com')
  await button('Save rules').click()
  await expect.element(page.getByText('This line isn’t a site pattern: ftp://example.com')).toBeVisible()
  await expect.element(allowed).toHaveFocus()
  await allowed.fill('*.example.com')
  // Escape closes the editor but keeps the unsaved draft, which is there again on the next Edit.
  // Cancel, further down, drops it.
  await userEvent.keyboard('{Escape}')
  await button('Edit').click()
  await expect.element(allowed).toHaveValue('*.example.com')
  await button('Save rules').click()
  await expect.element(page.getByText('Allowed: 1 · Blocked: 1')).toBeVisible()
  expect(stored.prefs.agentRules).toEqual({ allow: ['*.example.com'], deny: ['bank.example'] })

  await button('Edit').click()
  await allowed.fill('')
  await button('Cancel').click()
  await button('Edit').click()
  await expect.element(allowed).toHaveValue('*.example.com')
})

it('a list holds 200 patterns, and the first wrong line counts', () => {
  // Joined by CRLF, so the parser has to cope with both kinds of line end.
  const lines = (count: number) => Array.from({ length: count }, (_, at) => `a${at}.org`).join('\r\n')
  expect(parseRuleLines(lines(200))).toMatchObject({ ok: true })
  // Pattern 201 goes over the limit before `#` is reached, so the count is reported and not the
  // bad line.
  expect(parseRuleLines(`${lines(201)}\n#`)).toEqual({ ok: false, kind: 'too_many' })
  // 200 patterns are still allowed, so the next line is read and found invalid. Of its 100
  // characters 64 are reported: `#` and 63 times `x`.
  expect(parseRuleLines(`${lines(200)}\n#${'x'.repeat(99)}`)).toEqual({
    ...{ ok: false, kind: 'invalid', pattern: `#${'x'.repeat(63)}` },
  })
})
