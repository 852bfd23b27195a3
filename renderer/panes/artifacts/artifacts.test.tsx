/*
 * Runs the artifacts pane in a real browser page against a pretended host, and checks what a
 * person would see there. One helper opens the panel, lays a small in-memory disk under it and
 * turns the pane on. The tests then play a turn by hand: start, calls, completed items, end. Since
 * the pane catches up on its own time, most expectations are polled, often after letting the world
 * settle, and read from the document by data attributes or roles.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { one, showPanel, tab } from '#renderer/panes/panel/testing/panel.tsx'
import { createDisk } from '#renderer/panes/editor/testing/disk.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'

/**
 * Chip texts in document order, so comparing with an array checks the order of the list too.
 */
const leaves = () => [...document.querySelectorAll('[data-artifact-chip]')].map(({ textContent }) => textContent)

/**
 * The options are spread last, so a test may replace the state or the listing. The disk has to
 * serve the world before the pane is opened, or its first reads would find no files.
 */
async function showArtifacts(options: Parameters<typeof showPanel>[0], files: Record<string, string> = {}) {
  const state = hostState()
  const shown = await showPanel({ state, listing: { workspace: state.workspace }, ...options })
  const disk = createDisk(files)
  disk.serve(shown.world)
  tab('more').click()
  await page.getByRole('menuitemcheckbox', { name: 'Artifacts' }).click()
  await expect.poll(() => one('[data-pane="artifacts"]')).not.toBeNull()
  return { ...shown, disk }
}

it('says what will stand there, then shows each thing as it comes, and as it is after the turn', async () => {
  const { call, say, start, end, disk, world } = await showArtifacts({}, { 'a.md': '# One\n\nTwo' })
  await expect.element(page.getByText(/made in this session appear here/)).toBeVisible()
  start()
  // The path is given as JSON text inside the metadata, which is where a file change carries what
  // its tool was given.
  const metadata = { tool_input: JSON.stringify({ path: 'a.md' }) }
  const item = { id: 'w', turn_id: 'next', kind: 'file_change', status: 'completed', summary: '', metadata }
  call('w', { ...item, status: 'in_progress' })
  say('item.completed', { item }, { item_id: 'w' })
  await expect.poll(() => world.settle().then(leaves)).toEqual(['a.md'])
  // The heading and the paragraph are one block each, so '# One\n\nTwo' makes 2.
  await expect.poll(() => document.querySelectorAll('[data-review-block]').length).toBe(2)
  // By a command, which doesn't say what it writes.
  disk.files.set('a.md', '# One')
  end()
  // No event names the second write, so going from 2 blocks to 1 shows that the end of the turn
  // alone has the file read again.
  await expect.poll(() => world.settle().then(() => document.querySelectorAll('[data-review-block]').length)).toBe(1)
  const { answer } = world
  const refused = vi.fn(() => refusal(503))
  // Only file reads are refused. Everything else still goes to the answer kept from before, so the
  // rest of the panel works on.
  world.answer = (line, request) => (line.includes('/files/read') ? refused() : answer(line, request))
  start()
  // Waits until a read has really been refused. Without this the count below could pass merely
  // because nothing had been asked yet.
  await expect.poll(() => world.settle().then(() => refused.mock.calls.length)).toBeGreaterThan(0)
  await world.settle()
  expect(document.querySelectorAll('[data-review-block]').length).toBe(1)
})

it('has the plan as a document that lies in no file', async () => {
  const plan = { current: { title: 'Resume uploads', steps: [{ step: 'Ask first', status: 'pending' }] } }
  const { world } = await showArtifacts({ answers: { 'GET /v1/threads/{id}/plan': plan } })
  await expect.poll(() => world.settle(1000).then(leaves)).toEqual(['Resume uploads'])
  await expect.element(page.getByRole('heading', { name: 'Steps' })).toBeVisible()
  // The plan is only a text, so there is no file to save a copy of.
  expect(page.getByRole('button', { name: 'Save a copy' }).query()).toBeNull()
})

it('saves a picture that a tool has returned', async () => {
  const revision = 'a'.repeat(64)
  // The prefix matters: a returned picture is listed only if its id begins with art_image_.
  const id = `art_image_${revision}`
  const path = `artifacts/${id}.image`
  // An untouched canvas gives a real PNG as a data URL, and what follows the comma is its base64.
  // The size is counted from the decoded bytes, so the size and the content agree.
  const content = document.createElement('canvas').toDataURL().split(',')[1]!
  const size = atob(content).length
  const piece = { artifact: { id, path }, size, revision, offset: 0, bytes: size, truncated: false, encoding: 'base64' }
  const saveCloudFile = vi.fn(async () => 'saved' as const)
  const { call, say, start } = await showArtifacts({
    host: { saveCloudFile },
    answers: { [`GET /v1/threads/{id}/turns/next/artifacts/${id}`]: { ...piece, content } },
  })
  start()
  const kept = { id, revision, path, kind: 'media', source: 'tool_media', content_type: 'image/png', size }
  const item = { id: 'shot', turn_id: 'next', kind: 'tool_call', status: 'completed', summary: '' }
  call('shot', item)
  // The picture comes only with the completed item. The call before it has the same id and no
  // artifacts, so it lists nothing yet.
  say('item.completed', { item: { ...item, artifacts: [{ ...kept, item_id: 'shot' }] } }, { item_id: 'shot' })
  await page.getByRole('button', { name: 'Save a copy' }).click()
  await expect.element(page.getByText('Saved').first()).toBeVisible()
  expect(saveCloudFile.mock.calls).toMatchObject([[{ path: 'Tool image.png', content, encoding: 'base64' }]])
})

it('leaves in view what the person writes about, with their words, whatever the agent makes meanwhile', async () => {
  // Handed over empty and filled in halfway through the test, so the plan turns up only after the
  // person has begun to write.
  const answers: Record<string, unknown> = {}
  const { call, say, start, end, world } = await showArtifacts({ answers }, { 'a.md': '# One\n\nTwo', 'b.md': 'Three' })
  const write = (path: string) => {
    const metadata = { tool_input: JSON.stringify({ path }) }
    const item = { id: path, turn_id: 'next', kind: 'file_change', status: 'completed', summary: '', metadata }
    call(path, { ...item, status: 'in_progress' })
    say('item.completed', { item }, { item_id: path })
  }
  start()
  write('a.md')
  await expect.poll(() => world.settle().then(() => document.querySelectorAll('[data-review-block]').length)).toBe(2)
  await page.getByRole('button', { name: /Section 2/ }).click()
  // Typed without clicking into a field first, so opening the section must also have put the focus
  // there.
  await userEvent.keyboard('Why')
  answers['GET /v1/threads/{id}/plan'] = { current: { title: 'Plan', steps: [{ step: 'Ask', status: 'pending' }] } }
  write('b.md')
  end()
  // The plan now stands first, and the first is what an unset choice falls back to. The pane must
  // therefore hold on to a.md by itself.
  await expect.poll(() => world.settle(1000).then(leaves)).toEqual(['Plan', 'a.md', 'b.md'])
  // Goes on typing with no new click. Had the field been drawn anew or lost the focus, these
  // letters would be missing from 'Why two?'.
  await userEvent.keyboard(' two?')

  const words = page.getByRole('textbox', { name: 'Add comment' })
  await expect.element(words).toHaveValue('Why two?')
  // Matches the end of the attribute, so the test needn't know the thread's id that stands before
  // the path.
  one('[data-artifact-chip$="b.md"]')!.click()
  await expect.poll(() => world.settle().then(() => words.query())).toBeNull()
  one('[data-artifact-chip$="a.md"]')!.click()
  await expect.poll(() => world.settle().then(() => words.query())).toHaveProperty('value', 'Why two?')
  // Who begins anew there has nothing in the field for a moment.
  await userEvent.clear(words)
  // Works only if the emptied field stays open and keeps the focus.
  await userEvent.keyboard('Why not?')
  await userEvent.click(page.getByRole('button', { name: 'Save', exact: true }))
  await expect.poll(() => one('[data-artifact-comment]')?.textContent).toBe('Why not?')
  expect(words.query()).toBeNull()
})
