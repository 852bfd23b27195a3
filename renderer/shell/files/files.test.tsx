/*
 * Checks saving files and opening folders from the outside, with small fakes in place of the host.
 * The saving tests feed made-up answers into the reading step and compare the notice a person
 * would get, or what the host was asked for. The picker tests run in a browser page and follow the
 * choice of a program through a success and a failure.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { OpenInTarget } from '#core/records/application.ts'
import type { CloudFile, SavedFiles } from '#core/records/files.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { OpenInPicker } from './OpenInPicker.tsx'
import { readCloudFile, saveCloudFileCopies, saveCloudFileCopy, saveWorkspaceFileCopy } from './saving.ts'

const answer = (body: object, status = 200) => ({ status, body })
/** Reads everything as its own path, but for what is said here. */
const reading =
  (others: Record<string, object | null> = {}) =>
  async (path: string) =>
    path in others ? (others[path] as ReturnType<typeof answer> | null) : answer({ path, content: path })

test('a file of a shared conversation is saved whole, or not at all', async () => {
  // Four ways to go wrong: an answer about another path, one that was truncated, a refusal, and no
  // answer.
  const readFile = reading({
    other: answer({ path: 'another', content: '' }),
    long: answer({ path: 'long', content: '', truncated: true }),
    refused: answer({}, 403),
    silent: null,
  })
  const read = (path: string) => readCloudFile(readFile, path)
  // Fields the answer lacks are filled in: utf-8 as the encoding, null for revision and size.
  expect(await read('a')).toEqual({ path: 'a', content: 'a', encoding: 'utf-8', revision: null, size: null })
  expect([await read('other'), await read('refused'), await read('silent')]).toEqual(['failed', 'failed', 'failed'])
  // Truncated content has its own result, as trying again wouldn't help; the notice below says so.
  expect(await read('long')).toBe('too_large')

  const save = async (path: string, outcome: string) =>
    (await saveCloudFileCopy({ saveCloudFile: async () => outcome } as unknown as HostApi, readFile, path))?.title
  expect(await save('a', 'saved')).toBe('Saved')
  // Cancelling is the person's own doing and gets no notice.
  expect(await save('a', 'cancelled')).toBeUndefined()
  expect(await save('a', 'failed')).toBe('That didn’t work. Try again.')
  expect(await save('long', 'saved')).toBe('This file is too large to save from here.')
})

test('of several files the person learns how many there are now, and why not all', async () => {
  // Only "long" can't be read in full, so of three paths two reach the host.
  const readFile = reading({ long: answer({ path: 'long', content: '', truncated: true }) })
  const asked: string[][] = []
  const api = (outcome: SavedFiles | 'cancelled') => ({
    async saveCloudFiles(files: CloudFile[]) {
      asked.push(files.map(({ path }) => path))
      return outcome
    },
  })
  const save = (outcome: SavedFiles | 'cancelled', paths = ['a', 'long', 'b']) =>
    saveCloudFileCopies(api(outcome), readFile, paths)
  // Counted against the three that were asked for, not the two that were sent. The first sentence
  // of the description comes from kept: 1, the second from "long", since the host itself reports
  // failed: 0.
  expect(await save({ folder: 'Desk', saved: 1, kept: 1, failed: 0 })).toEqual({
    title: 'Saved 1 of 3 to Desk',
    description: 'Files with the same name were kept. Some files couldn’t be saved.',
  })
  expect(await save({ folder: 'Desk', saved: 2, kept: 0, failed: 0 }, ['a', 'b'])).toEqual({
    title: 'Saved 2 of 2 to Desk',
  })
  expect(await save('cancelled')).toBeNull()
  // One entry for each save so far. The second was given just these two; the others had "long"
  // taken out.
  expect(asked).toEqual([
    ['a', 'b'],
    ['a', 'b'],
    ['a', 'b'],
  ])
  // Nothing readable is left, so the host isn't asked: the count stays at three, and its prepared
  // "cancelled" plays no part.
  expect(await save('cancelled', ['long'])).toMatchObject({ description: 'Some files couldn’t be saved.' })
  expect(asked).toHaveLength(3)
})

test('a file of this computer is read by the host, in the folder of its conversation', async () => {
  const { api } = showInWindow(null)
  const saveFileCopy = vi.fn(async () => 'saved' as const)
  await saveWorkspaceFileCopy({ ...api, saveFileCopy }, 'docs/a & b.md', null)
  // The path is encoded as one query value, slash included, while the suggested name is its last
  // segment in plain form.
  expect(saveFileCopy).toHaveBeenCalledWith('/v1/workspace/files/read?path=docs%2Fa%20%26%20b.md', 'a & b.md')
})

const target = (id: OpenInTarget['id'], kind: OpenInTarget['kind'], available = true): OpenInTarget => ({
  ...{ id, kind, available, label: `The ${id}` },
})

test('a folder opens in another program, and the choice is remembered', async () => {
  const opened: unknown[] = []
  let ok = true
  const openIn: HostApi['openIn'] = {
    // "zed" is listed first but isn't available, so it must appear neither on the button nor in
    // the menu.
    list: async () => [target('zed', 'editor', false), target('terminal', 'terminal'), target('vscode', 'editor')],
    async open(...asked) {
      opened.push(asked)
      return ok ? { ok } : { ok, reason: 'failed' }
    },
  }
  showInWindow(<OpenInPicker folder="/w" />, { host: { openIn } })
  // With "terminal" ahead of it in the list, "vscode" is still the first pick here.
  await userEvent.click(page.getByRole('button', { name: 'Open in The vscode' }))
  await userEvent.click(page.getByRole('button', { name: 'Choose an app' }))
  await expect
    .poll(() =>
      page
        .getByRole('menuitem')
        .elements()
        .map((item) => item.textContent),
    )
    .toEqual([...['The terminal', 'The vscode']])
  // The fake reads this when it is called, so only openings from here on fail.
  ok = false
  // Home goes to the first item wherever the highlight was, which is "terminal".
  await userEvent.keyboard('{ArrowDown}{Home}{Enter}')
  await expect.element(page.getByText('Couldn’t open the folder in The terminal. Try again.')).toBeVisible()
  // The failed program is now on the main button: the choice is kept before the outcome is known.
  await expect.element(page.getByRole('button', { name: 'Open in The terminal' })).toBeVisible()
  expect(opened).toEqual([
    ['vscode', '/w'],
    ['terminal', '/w'],
  ])
})

test('there is nothing to press without a program, and nothing to choose with one', async () => {
  const host = (targets: OpenInTarget[]) => ({ host: { openIn: { list: async () => targets, open: vi.fn() } } })
  const { element } = showInWindow(<OpenInPicker folder={null} />, host([target('zed', 'editor', false)]))
  showInWindow(<OpenInPicker folder={null} />, host([target('zed', 'editor')]))
  // Waiting for the second picker gives the first one time to get its list as well, so the checks
  // below don't pass merely by being early.
  await expect.element(page.getByRole('button', { name: 'Open in The zed' })).toBeVisible()
  // Counts the whole page: one button from the second picker, with no menu beside it, and none
  // from the first.
  expect(page.getByRole('button').elements()).toHaveLength(1)
  expect(element.querySelector('button')).toBeNull()
})
