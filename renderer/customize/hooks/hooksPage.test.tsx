/*
 * Drives the hooks page in a real browser against a small in-memory Engine. The fake keeps one
 * file with a revision, refuses writes that name the wrong revision, and hands the file object
 * back to the test. Tests change that object to play another program's edits or an Engine that is
 * away, then read the rows, the focus and the saved text. Results are mostly polled, because the
 * page loads and saves asynchronously.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { HooksPage } from './HooksPage.tsx'

/**
 * Null content stands for a file that doesn't exist yet. The returned object is the very one the
 * fake answers from, so assigning to it changes what the page reads next.
 */
function open(content: string | null) {
  const file = { content, revision: 1, isAway: false }
  // Worked out at each call, so it follows the revision: 1 gives 63 zeros and a 1, and the next
  // write ends in 2.
  const hash = () => `${file.revision}`.padStart(64, '0')
  const world = createWorld()
  world.answer = (line, { body }) => {
    if (file.isAway) return refusal(503)
    if (line === 'GET /v1/hooks') {
      const hook = (source: string) => ({ source, event: 'turn_end', command: `by ${source}` })
      // No group is called unheard, so that hook has to turn up under global.
      return ok({ hooks: ['global', 'project', 'plugin', 'unheard'].map(hook) })
    }
    if (line.startsWith('GET /v1/workspace/files/read')) {
      return file.content === null ? refusal(404) : ok({ content: file.content, revision: hash() })
    }
    if (line !== 'PUT /v1/workspace/files') return undefined
    const sent = body as { content: string; expected_revision?: string }
    // A file that is there must be named by its present revision, and one that isn't must come
    // without any; else the write gets a 409, as after a change by someone else.
    if (sent.expected_revision !== (file.content === null ? undefined : hash())) return refusal(409)
    Object.assign(file, { content: sent.content, revision: file.revision + 1 })
    return ok({ path: 'hooks.toml', revision: hash() })
  }
  showInWindow(<HooksPage />, { world })
  return file
}

const button = (name: string | RegExp) => page.getByRole('button', { name })
const commands = () => [...document.querySelectorAll('[data-hook] td:last-child code')].map((code) => code.textContent)

test('the rows of the folder’s file stand for what the Engine says of it', async () => {
  const engine = open('[[hooks]]\ncommand = "mine"')
  // The Engine's own project hook is missing here because the file has a readable entry, which
  // takes its place.
  await expect.poll(commands).toEqual(['by global', 'by unheard', 'mine', 'by plugin'])
  // An Engine that starts anew takes nothing away.
  engine.isAway = true
  await button('Refresh').click()
  await expect.element(button('Refresh')).toBeEnabled()
  expect(commands()).toHaveLength(4)
  // Capitals check that the search ignores case.
  await userEvent.fill(page.getByRole('searchbox'), 'PLUGIN')
  await expect.poll(commands).toEqual(['by plugin'])
})

test('the first hook makes the file, and the last leaves it empty', async () => {
  const file = open(null)
  await button('Add hook').click()
  await userEvent.keyboard(' beep {Enter}')
  await expect.poll(commands).toEqual(['by global', 'by unheard', 'beep', 'by plugin'])
  // The blanks typed around the command are gone, the event is the usual one, and the empty name
  // and matcher leave no keys behind.
  expect(file.content).toBe('[[hooks]]\nevent = "tool_call_before"\ncommand = "beep"\n')

  await button(/^Delete hook/).click({ force: true })
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.poll(commands).not.toContain('beep')
  expect(file.content).toBe('')
  // The button that had opened the deletion went away with its row, so focus needs another place
  // to land.
  await expect.element(button('Add hook')).toHaveFocus()
})

test('Escape keeps what is begun, and “Cancel” lets go of it', async () => {
  open('[[hooks]]\ncommand = "a"\n')
  const command = page.getByRole('textbox', { name: 'Command' })
  const begun = [
    ['Add hook', ''],
    [/^Edit hook/, 'a'],
  ] as const
  for (const [opener, first] of begun) {
    await button(opener).click({ force: true })
    await expect.element(command).toHaveFocus()
    // End puts the caret behind the text already there, so a becomes abc and the empty field
    // becomes bc.
    await userEvent.keyboard('{End}bc{Escape}')
    await button(opener).click({ force: true })
    await expect.element(command).toHaveValue(`${first}bc`)
    await button('Cancel').click()
    await button(opener).click({ force: true })
    await expect.element(command).toHaveValue(first)
    await userEvent.keyboard('{Escape}')
  }
})

test('a change over a file that is another by now is refused, and its text stays', async () => {
  const file = open('[[hooks]]\ncommand = "a"\n')
  await button(/^Edit hook/).click({ force: true })
  // The write gets a 409, and the file read again has no hook equal to the old a, so there is no
  // second try.
  Object.assign(file, { content: '[[hooks]]\ncommand = "b"\n', revision: 7 })
  await userEvent.fill(page.getByRole('textbox', { name: 'Command' }), 'c')
  // The page reads the file anew, and the dialog still means the one that it was opened from.
  window.dispatchEvent(new Event('focus'))
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(/^Couldn’t save this hook/).first()).toBeVisible()
  await expect.element(page.getByRole('textbox', { name: 'Command' })).toHaveValue('c')
  expect(file.content).toContain('"b"')
})

test('a change goes into the file as others have left it', async () => {
  const file = open('[[hooks]]\ncommand = "a"\n')
  await button(/^Edit hook/).click({ force: true })
  // The edited hook has moved from place 0 to 1. After the 409 it is found again by its contents,
  // as the one match, and the change goes to its new place.
  Object.assign(file, { content: '[[hooks]]\ncommand = "b"\n\n[[hooks]]\ncommand = "a"\n', revision: 7 })
  await userEvent.fill(page.getByRole('textbox', { name: 'Command' }), 'c')
  await userEvent.keyboard('{Enter}')
  await expect.poll(commands).toEqual(['by global', 'by unheard', 'b', 'c', 'by plugin'])
})

test('a file that can’t be read is left alone', async () => {
  open('[[hooks]')
  // With no entries from the broken file, the Engine's project hook is shown after all.
  await expect.poll(commands).toEqual(['by global', 'by unheard', 'by project', 'by plugin'])
  await button('Add hook').click()
  await expect.element(page.getByText(/^This folder’s hooks can’t be read/).first()).toBeVisible()
})
