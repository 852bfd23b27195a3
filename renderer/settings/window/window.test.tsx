/*
 * Opens the whole settings window in a browser and drives it by keys, clicks and changes of the
 * address, then looks at the rows shown, the focus, the address and what the Engine was asked to
 * write. `openSettingsWindow` hands each test what it needs: the search field, `isClosed`, `tell`
 * to change the state of the host, and `engine` and `world` to change what is answered. Much of
 * the window follows late, through effects, observers and answers, so expectations mostly poll. A
 * plain `expect` stands where the effect is immediate or an earlier wait has already covered it.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostState } from '#core/records/hostState.ts'
import { announceConfigChanged } from '#renderer/foundation/engine/configChanged.ts'
import { refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { closeConnect, openConnect } from '#renderer/foundation/routes/connect.ts'
import { readHash, writeHash } from '#renderer/foundation/routes/hash.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { SettingsCatalog } from '#renderer/settings/catalogue/pages.ts'
import { openSettingsWindow, shownRows } from '#renderer/settings/testing/settings.tsx'
import { ConnectHost } from '#renderer/shell/slots.ts'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { english } from '#renderer/locales/en/index.ts'

/**
 * The one setting that this Engine knows; the row `transcript_detail` hangs on it. A test that
 * leaves the schema out gets an Engine without that setting.
 */
const schema = [{ key: 'show_tool_details', default: 'false' }]
const rowOf = (id: string) => document.querySelector<HTMLElement>(`[data-setting="${id}"]`)
/**
 * Matched by its beginning, because a search adds its count to the name, as in `Appearance 1`.
 */
const appearance = page.getByRole('button', { name: /^Appearance/ })

// Set anew before each test, since one of them makes the window lower.
beforeEach(() => page.viewport(1300, 800))

test('every page and row has its words, and a name of its own', () => {
  const rows = SettingsCatalog.flatMap((page) => page.rows)
  // A row's `line` is optional, so it is asked for just where there is one; label and section must
  // have words in every row.
  const keys = [
    ...SettingsCatalog.flatMap(({ id }) => [`settings.page.${id}`, `settings.page.${id}.line`]),
    ...rows.flatMap(({ label, line, section }) => [label, section, ...(line ? [line] : [])]),
  ]
  expect(keys.filter((key) => !(key in english))).toEqual([])
  // An address and `rowOf` find a row by its id alone. With two of the same id, `querySelector`
  // would take whichever stands first.
  expect(new Set(rows.map(({ id }) => id)).size).toBe(rows.length)
})

describe('the search', () => {
  test('finds rows by all the words around them, also folded ones, and counts them by page', async () => {
    const { search } = openSettingsWindow({ at: '/appearance', schema })
    await expect.element(search).toHaveFocus()
    // Typed to whatever has the focus, so this relies on the wait above.
    await userEvent.keyboard('accessibility motion')
    await expect.poll(shownRows).toEqual(['reduce_motion'])
    await expect.element(page.getByRole('switch', { name: 'Reduce motion' })).toBeVisible()
    await expect.element(appearance.first()).toHaveAccessibleName('Appearance 1')

    // Signs without a word in them must not narrow the list to nothing: more than nine rows show,
    // where the query before left one.
    await userEvent.fill(search, '!!')
    await expect.poll(() => shownRows().length).toBeGreaterThan(9)
  })

  test('says how much it has found, and nothing of the pages on the way until one goes there', async () => {
    const { search } = openSettingsWindow({ at: '/appearance' })
    // The announcement waits for `RESULTS_ANNOUNCE_DELAY` after the last change of query or count,
    // so it is polled for.
    const heard = () => document.querySelector('[data-ui-sdk-announcer=""]')?.textContent
    // Queried afresh at each call, since the search draws and removes pages.
    const lines = () => [...document.querySelectorAll('[data-settings-page] :is([role="status"], [role="alert"])')]
    await userEvent.fill(search, 'font size')
    await expect.poll(heard).toBe('1 result')
    await userEvent.fill(search, 'e')
    await expect.poll(heard).toMatch(/^\d+ results$/)
    // Comparing with a set of exactly `off` also demands that there is a line at all; without any,
    // the set would be empty and this would fail.
    expect(new Set(lines().map(({ ariaLive }) => ariaLive))).toEqual(new Set(['off']))
    // The focus fires `focusin`, upon which `hush` puts back the former `aria-live` of each line
    // at once. That is why the next line needs no polling.
    document.querySelector<HTMLElement>('[data-settings-page] button')?.focus()
    expect(lines().map(({ ariaLive }) => ariaLive)).not.toContain('off')
  })

  test('that finds nothing can be taken back', async () => {
    const { search } = openSettingsWindow({ schema })
    await userEvent.fill(search, 'submarine')
    await expect.element(page.getByText('No matching settings')).toBeVisible()
    await page.getByRole('button', { name: 'Reset' }).click()
    await expect.element(search).toHaveValue('')
    await expect.element(search).toHaveFocus()
  })

  test('ends where a title leads to its page, though the address stays', async () => {
    const { search } = openSettingsWindow({ at: '/appearance', schema })
    await userEvent.fill(search, 'font')
    await expect.poll(shownRows).toEqual(['font', 'font_size'])
    await page.getByRole('heading', { name: 'Appearance' }).getByRole('button').click()
    await expect.element(search).toHaveValue('')
    // The address was this one before the click too. No move can have emptied the field through
    // `onMove`, so the title has to end the search itself.
    expect(readHash()).toBe('#/settings/appearance')
  })
})

test('Escape closes what is open last: a list, then the search, then the settings', async () => {
  const { search, isClosed } = openSettingsWindow({ at: '/appearance', schema })
  await userEvent.fill(search, 'typeface')
  await page.getByRole('combobox', { name: 'Font' }).click()
  await expect.element(page.getByRole('listbox').first()).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
  await expect.element(search).toHaveValue('typeface')
  await userEvent.keyboard('{Escape}')
  await expect.element(search).toHaveValue('')
  await expect.element(search).toHaveFocus()

  // While an input method is composing, Escape belongs to it. By now nothing but the settings is
  // open, so a handler that overlooked `isComposing` would close them here. The event is built by
  // hand to carry that flag.
  document.activeElement!.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true }),
  )
  expect(isClosed()).toBe(false)
  await userEvent.keyboard('{Escape}')
  await expect.poll(isClosed).toBe(true)
})

test('Escape closes a dialog that a page has asked for, and not the settings below it', async () => {
  fill(ConnectHost, () => <ModalDialog open title="Connect" closeLabel="Close" onOpenChange={closeConnect} />)
  const { search, isClosed } = openSettingsWindow({ at: '/appearance', schema })
  // The query is there to be lost: if Escape went further than the dialog, either the field would
  // be empty or the window closed.
  await userEvent.fill(search, 'font')
  openConnect()
  await expect.element(page.getByRole('dialog', { name: 'Connect' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog', { name: 'Connect' })).not.toBeInTheDocument()
  await expect.element(search).toHaveValue('font')
  expect(isClosed()).toBe(false)
})

test('what is being written in a field is taken back before the settings close', async () => {
  const { isClosed } = openSettingsWindow({ at: '/appearance', schema })
  const field = page.getByRole('textbox', { name: 'Accent, hex color' })
  // Read from the field instead of written out here, so the test holds whatever the accent is at
  // the start.
  const before = ((await field.element()) as HTMLInputElement).value
  await userEvent.fill(field, 'purple')
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveValue(before)
  expect(isClosed()).toBe(false)
})

test('the find keys lead to the search from anywhere', async () => {
  const { search } = openSettingsWindow({ at: '/appearance', schema })
  // Takes the focus out of the search and onto the page, else the keys would prove nothing.
  await page.getByRole('button', { name: 'Dark' }).click()
  await userEvent.keyboard('{Control>}f{/Control}')
  await expect.element(search).toHaveFocus()
})

describe('an address', () => {
  test('that names a row opens what it is folded into, shows it and lights it for a moment', async () => {
    openSettingsWindow({ at: '/appearance?row=session_width', schema })
    // `showRow` sets the mark and its timer deletes it after `LIT_MS`, so the attribute ends up
    // missing and not `false`.
    await expect.poll(() => rowOf('session_width')?.dataset.highlighted).toBe('true')
    await expect.element(rowOf('session_width')!).toBeInViewport()
    await expect.poll(() => rowOf('session_width')?.dataset.highlighted).toBeUndefined()
  })

  test('leads to the row where it stands once all is unfolded, and lights it as long each time', async () => {
    // A low window leaves more to scroll, so it matters where the row comes to stand.
    await page.viewport(1300, 500)
    openSettingsWindow({ at: '/appearance', schema })
    await expect.element(page.getByRole('button', { name: 'Advanced settings' })).toBeInTheDocument()
    const come = () => writeHash('#/settings/appearance?row=reduce_motion')
    // Held once the page is drawn but before the row is reached, so that the timer which puts out
    // the light runs on the clock that `vi` advances.
    holdTimers()
    come()
    await expect.poll(() => rowOf('reduce_motion')?.dataset.highlighted).toBe('true')
    const [row, main] = [rowOf('reduce_motion')!, document.querySelector('[data-settings-page]')!]
    const middle = (element: Element) => {
      const { top, height } = element.getBoundingClientRect()
      return top + height / 2
    }
    // The height becomes `auto` when the panel has finished unfolding. Measured sooner, the row
    // could still be pushed away from the middle, which `showRow` answers by centering again at
    // each change of size.
    await expect.poll(() => row.closest('[style*="panel-height: auto"]')).not.toBeNull()
    // Near the foot of the page the scroller can't go far enough to center the row, so having
    // reached the end counts as well. The one pixel allows for fractions in `scrollTop`.
    const isAtEnd = () => main.scrollTop + main.clientHeight >= main.scrollHeight - 1
    await expect.poll(() => isAtEnd() || Math.abs(middle(row) - middle(main)) < 2).toBe(true)

    // The light lasts 2200 ms. With 1300 before the second arrival and 1300 after it, 2600 have
    // passed since the first: a timer left over from then would have put out the new light after
    // 900.
    vi.advanceTimersByTime(1300)
    // The detour puts out the first light, so the poll after `come` sees a new one and not what
    // was left of the old.
    writeHash('#/settings/appearance?row=session_width')
    await expect.poll(() => rowOf('session_width')?.dataset.highlighted).toBe('true')
    come()
    await expect.poll(() => row.dataset.highlighted).toBe('true')
    vi.advanceTimersByTime(1300)
    expect(row.dataset.highlighted).toBe('true')
  })

  test('of a page that there is not leads to the first one', async () => {
    // `readSettingsRoute` finds no such id in the catalogue and gives null for the page, for which
    // the window shows the first.
    openSettingsWindow({ at: '/browser', schema })
    const [first] = SettingsCatalog
    await expect
      .element(page.getByRole('navigation', { name: 'Settings' }).getByRole('button').first())
      .toHaveAttribute('aria-current', 'page')
    expect(document.querySelector<HTMLElement>('[data-settings-page]')!.dataset.settingsPage).toBe(first!.id)
  })

  test('that changes ends the search', async () => {
    const { search } = openSettingsWindow({ schema })
    await userEvent.fill(search, 'font')
    writeHash('#/settings/appearance')
    await expect.element(search).toHaveValue('')
  })
})

describe('the Engine’s settings', () => {
  const detail = (name: string) => page.getByRole('button', { name, exact: true })
  // Differs from the usual host in the state of the Engine alone; its version and commit stay.
  // Coming back is therefore noticed by `isReady`.
  const gone = hostState({ engine: { ...hostState().engine, state: 'unavailable' } as HostState['engine'] })

  test('are written there, and show what it says', async () => {
    const { engine } = openSettingsWindow({ at: '/appearance', schema })
    await detail('Every step').click()
    await expect.element(detail('Every step')).toHaveAttribute('aria-pressed', 'true')
    expect(engine.written).toEqual(['show_tool_details=true'])
  })

  test('that change elsewhere change here', async () => {
    const { engine } = openSettingsWindow({ at: '/appearance', schema })
    await expect.element(detail('Summary')).toHaveAttribute('aria-pressed', 'true')
    engine.schema = [{ ...engine.schema[0]!, value: 'true' }]
    // The value above was changed in the Engine without a word to the window. This is what makes
    // `keepConfigRead` read again.
    announceConfigChanged()
    await expect.element(detail('Every step')).toHaveAttribute('aria-pressed', 'true')
  })

  test('give way while it is gone, and are read again when it is back', async () => {
    const { tell, engine } = openSettingsWindow({ at: '/appearance', schema })
    await expect.element(detail('Summary')).toBeVisible()
    tell(gone)
    await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
    // `useEngineData` still holds the old schema here, but a row of the Engine must not show while
    // it is away.
    expect(shownRows()).not.toContain('transcript_detail')
    // Changed while the Engine is away, so `Every step` can come from nowhere but a new read; the
    // values that were kept would still say `Summary`.
    engine.schema = [{ ...engine.schema[0]!, value: 'true' }]
    tell(hostState())
    await expect.element(detail('Every step')).toHaveAttribute('aria-pressed', 'true')
  })

  test('stay while they can’t be read again; unread, they can be asked for', async () => {
    const { tell, world } = openSettingsWindow({ at: '/appearance', schema })
    await expect.element(detail('Summary')).toBeVisible()
    // Kept to answer every other request, and to be put back at the end.
    const { answer } = world
    let refused = 0
    world.answer = (line, request) => {
      if (line !== 'GET /v1/settings/schema') return answer(line, request)
      refused += 1
      return refusal(500)
    }
    dispatchEvent(new Event('focus'))
    await expect.poll(() => refused).toBeGreaterThan(0)
    // The failed read should change nothing, so there is nothing to poll for. The pause gives its
    // answer time to arrive and do harm if it could.
    await new Promise((done) => setTimeout(done, 200))
    expect(shownRows()).toContain('transcript_detail')

    // Going away sets `settled` to false. The next read then falls back on `unread` instead of the
    // old values, and as the schema is still refused it stays null: the same refusal that went
    // unnoticed above now shows as a message.
    tell(gone)
    await expect.element(detail('Summary')).not.toBeInTheDocument()
    tell(hostState())
    await expect.element(page.getByText('Couldn’t read these settings.')).toBeVisible()
    world.answer = answer
    await detail('Try again').click()
    await expect.element(detail('Summary')).toBeVisible()
  })

  test('that it does not have show nowhere, and are not found', async () => {
    const { search } = openSettingsWindow({ at: '/appearance' })
    await expect.element(page.getByRole('heading', { name: 'In sessions' })).not.toBeInTheDocument()
    await userEvent.fill(search, 'verbose')
    await expect.element(page.getByText('No matching settings')).toBeVisible()
  })
})
