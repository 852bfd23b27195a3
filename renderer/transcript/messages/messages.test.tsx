import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { fill, parseVuzezRegistry } from '#renderer/foundation/slots.ts'
import { createStory } from '#renderer/foundation/thread/testing/story.ts'
import type { AgentView, PersonRow } from '#renderer/foundation/thread/types.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { createScript } from '#renderer/transcript/cells/testing/script.ts'
import { AgentName } from '#renderer/transcript/marks/marks.tsx'
import { turnFileArtifacts } from '#renderer/transcript/slots.ts'
import { messageMenuName } from './messageMenu.ts'
import { createSliceReader } from './replySlice.ts'
import { UserMessageRow } from './UserMessageRow.tsx'

/**
 * Held inline, so that the picture loads without a request.
 */
const dot =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/**
 * The later spread wins, so a test names just the fields it cares about.
 */
const said = (more: Partial<PersonRow> = {}): PersonRow => ({
  ...{ kind: 'person', id: 'm1', text: 'Hello', images: [], author: null, name: null, you: true, time: '10:42' },
  ...more,
})

test('my message can be copied and edited, also when it is only a picture', async () => {
  // The first copy fails and the second works, which lets one test see both outcomes.
  const copy = vi.spyOn(document, 'execCommand').mockReturnValueOnce(false).mockReturnValueOnce(true)
  const onEdit = vi.fn()
  const row = said({ text: ' ', images: [{ url: dot } as PersonRow['images'][number]] })
  showInWindow(<UserMessageRow row={row} mine onEdit={onEdit} />)
  const message = page.getByRole('article', { name: 'You' })
  await expect.element(message.getByRole('button', { name: /Image 1/ })).toBeVisible()

  await message.getByRole('button', { name: 'Edit' }).click()
  expect(onEdit).toHaveBeenCalledOnce()
  await message.getByRole('button', { name: 'Copy' }).click()
  // After the failed copy the button must not claim success.
  expect(document.querySelector('[data-copied]')).toBeNull()
  // Timers are held before the click; otherwise the label could change back before 'Copied' is
  // seen.
  const letGo = holdTimers()
  await message.getByRole('button', { name: 'Copy' }).click()
  await expect.element(message.getByRole('button', { name: 'Copied' })).toBeInTheDocument()
  letGo()
  await expect.element(message.getByRole('button', { name: 'Copy', exact: true })).toBeInTheDocument()
  copy.mockRestore()
})

test("somebody else's message has their name and no buttons; mine arrives only once", () => {
  const { element, show } = showInWindow(<UserMessageRow row={said({ name: 'Ben' })} mine={false} arrived />)
  // The pattern fixes the order of name, time and words. Though arrived is set, a message that is
  // not mine carries no mark.
  expect([element.textContent, element.querySelector('button, [data-arrived]')]).toEqual([
    expect.stringMatching(/Ben10:42Hello$/),
    null,
  ])

  // The same key updates the mounted row, a new key mounts another one for the same message id.
  const arrives = (key: number) => {
    show(<UserMessageRow key={key} row={said()} mine arrived />)
    return element.querySelector('[data-arrived="true"]') !== null
  }
  // The second drawing is still the row that claimed the id; the third is a new row and comes too
  // late.
  expect([arrives(1), arrives(1), arrives(2)]).toEqual([true, true, false])
})

test('a menu is named after the first line of its message', () => {
  expect(messageMenuName('\n  First line \nSecond')).toContain('“First line”')
  // The shell takes two UTF-16 units, so the line has 61. A plain cut at 60 would leave half a
  // character; the name must end after the 59 letters instead.
  expect(messageMenuName(`${'x'.repeat(59)}🐚`)).toContain(`“${'x'.repeat(59)}”`)
})

test('only the last reply of a turn has its files, and later turns leave it alone', () => {
  // Each call turns into a file named after its id, which is why 'edit1' is expected below.
  fill(turnFileArtifacts, (calls) => calls.map(({ id }) => ({ path: id, name: id, dir: '', kind: 'document' })))
  const story = createStory()
  const { play, add } = createScript(story.tell)
  play('start reply edit reply end')
  const [first, last] = ['reply1', 'reply2'].map((id) => createSliceReader(id, 'turn1', '/work'))
  expect(first!(story.state)).toMatchObject({ lastOfTurn: false, artifacts: [] })
  const slice = last!(story.state)
  expect(slice).toMatchObject({ lastOfTurn: true, artifacts: [{ path: 'edit1' }], turnInfo: { status: 'completed' } })
  play('start edit writing')
  add('More')
  // The check is for the same object, not an equal one: a fresh copy would draw the old reply
  // again while a later turn streams.
  expect(last!(story.state)).toBe(slice)
})

test('an agent is called after the member of the crew who does its work', () => {
  const ossels = [{ id: 'o', name: 'Kelp', purpose: '', color: 'scout' }]
  // The key joins the conversation, empty here, and the run id, since agentId is null. Nobody is
  // assigned to run_2, so its title stands alone.
  fill(parseVuzezRegistry, () => ({ version: 1, ossels, assignments: { '["","run_1"]': 'o' } }))
  const agent = (runId: string) => ({ key: 'k', agentId: null, runId, title: 'Tests' }) as AgentView
  const { element } = showInWindow(
    <>
      <AgentName agent={agent('run_1')} />, <AgentName agent={agent('run_2')} />
    </>,
  )
  expect(element.textContent).toBe('Kelp · Tests, Tests')
})
