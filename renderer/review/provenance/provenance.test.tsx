/*
 * Runs the popover, the search and the tracing together against an invented world with two
 * conversations that changed one file. The first test follows one question from asking to closing,
 * then asks again to see what is remembered. The second calls the search alone, to check its limit
 * on conversations.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, message } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { askFileHistory, askLineOrigin } from './asked.ts'
import { ProvenancePopover } from './ProvenancePopover.tsx'
import { provenanceSearch } from './reading.ts'

/**
 * The turn id doubles as the hour of the start, so turn 2 begins at 02:00 and counts as newer than
 * turn 1. It must therefore be a single digit.
 */
const edit = (id: string, turn_id: string) => ({
  ...{
    id,
    turn_id,
    kind: 'file_change',
    status: 'completed',
    summary: 'Edit a.ts',
    started_at: `2026-01-01T0${turn_id}:00`,
  },
  metadata: { tool_name: 'edit_file', tool_use_id: `${id}-${turn_id}`, tool_input: '{"path":"a.ts"}' },
})

function show() {
  const world = createWorld()
  const changes = new Map<string, string>()
  const begin = (id: string, turn: string, prompt: string, diff: string, workspace = '/work') => {
    const thread = world.thread(id, { title: `About ${id}`, workspace }, [
      message(`ask-${id}`, prompt, { turn_id: turn }),
      edit(id, turn),
    ])
    thread.turns.push({
      id: turn,
      thread_id: id,
      status: 'completed',
      input_summary: prompt,
      effective_model: 'deep-1',
    })
    // The key has the same form as the tool_use_id in edit, such as first-1, because that is the
    // call by which the fake engine is asked for a patch.
    changes.set(`${id}-${turn}`, diff)
  }
  const total = '@@ -0,0 +1,1 @@\n+export const total = price * count'
  // It has come home since.
  begin('first', '1', 'Add the total', total, '/work/.ridavuz/worktrees/first')
  begin('second', '2', 'Explain it', '@@ -1,1 +1,2 @@\n+// In euros\n export const total = price * count')
  let asked = 0
  world.answer = (line) => {
    // Picks the call out of the request, first-1 for example. Other requests give undefined and
    // aren't counted.
    const [, call] = /calls\/([^/]+)\/changes/.exec(line) ?? []
    if (!call) return undefined
    asked++
    return ok({ state: 'captured', files: [{ path: 'a.ts', diff: changes.get(call) }] })
  }
  const window = showInWindow(
    <>
      <button type="button">Line 2</button>
      <ProvenancePopover />
    </>,
    { world },
  )
  // A function, since the plain number would stay at its value from the moment of the return.
  return { ...window, world, asked: () => asked }
}

test('says who wrote a line and what for, and gives the focus back', async () => {
  const { world, asked, element } = show()
  await world.settle()
  const from = element.querySelector('button')!
  // Must come before the question: the listener in asked.ts notes the last focused element outside
  // menus and cards, and asking takes it as the place to return to.
  from.focus()
  askLineOrigin({ path: 'a.ts', line: 2, text: 'export const total = price * count' })
  const card = page.getByRole('region', { name: 'Who wrote this line?' })
  await expect.element(card).toHaveFocus()
  await expect.poll(() => card.element().textContent).toContain('Add the total')
  expect(card.element().textContent).toContain('In About first')
  expect(card.element().textContent).toContain('deep-1')
  // The second conversation left the line itself alone but changed the file later, so it is listed
  // with its one call.
  expect(card.getByRole('button', { name: /About second.*1 change/ }).query()).not.toBeNull()
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => document.activeElement).toBe(from)
  expect(card.query()).toBeNull()

  // What was read once is known.
  const before = asked()
  // Both patches were read in the first batch of four and kept, so the history of the same file
  // needs no further request for changes.
  askFileHistory('a.ts')
  const history = page.getByRole('region', { name: 'History of this file' })
  await expect.poll(() => history.element().textContent).toContain('Changed in 2 sessions')
  expect(asked()).toBe(before)
  await history.getByRole('button', { name: 'Close' }).click()

  // Neither patch contains this text, so the tracing runs out of calls without an origin.
  askLineOrigin({ path: 'a.ts', line: 3, text: 'written by hand, all of it' })
  await expect.poll(() => card.element().textContent).toContain('No session wrote this line.')
})

test('finds who has worked here, however much was done in worktrees since', async () => {
  const world = createWorld()
  world
    .thread('old', { workspace: '/work' }, [edit('old', '1')])
    .turns.push({ id: '1', thread_id: 'old', status: 'completed' })
  // More than the 25 conversations that the search takes from other worktrees. The window's own
  // folder has a limit of its own, so old is still read. The 30 have no items and add no calls,
  // which leaves old as the only result.
  for (let n = 0; n < 30; n++) world.thread(`tree-${n}`, { workspace: `/work/.ridavuz/worktrees/${n}` })
  const calls = await provenanceSearch(world.host, { folders: ['/work'], first: null }, 'a.ts')
  expect(calls.map(({ thread }) => thread)).toEqual(['old'])
})
