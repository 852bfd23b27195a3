/*
 * These tests follow a call from its first words to its end: what was said is stored, moved and
 * deleted through the history, and the hook for the target picks a conversation and returns to it.
 * The tests of the hook draw small components that leave their latest values in one shared object,
 * which the tests read from outside React. The call has to be mounted after the page around it,
 * since its target is chosen on the first render.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import {
  deleteVoiceHistory,
  moveVoiceHistory,
  readVoiceHistory,
  recordVoiceSegment,
  voiceRecordPrefix,
} from './history.ts'
import { useVoiceTarget, type VoiceTarget } from './target.ts'

test('what was said is kept once, also when the database refuses, and follows the conversation to its id', async () => {
  const from = { account: null, incarnation: null, workspace: '/w', threadId: null, composerKey: 'new', callId: 'call' }
  const to = { ...from, composerKey: 'thread' }
  // One of the three is kept. The second has the same call, role and segment as the first, so its
  // other text is dropped, and the third is blank once trimmed.
  for (const [segment, text] of [
    ['1', 'Hello'],
    ['1', 'Hello again'],
    ['2', ' '],
  ] as const) {
    await recordVoiceSegment(from, { role: 'user', text, segment })
  }
  // Makes the next write fail, so that 'Hi' goes to the records that last as long as the page. The
  // mock is lifted again before the move, which has to write 'Hello' under its new key.
  const refusing = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new Error('Full')
  })
  onTestFinished(() => refusing.mockRestore())
  await recordVoiceSegment(from, { role: 'assistant', text: 'Hi', segment: '1' })
  refusing.mockRestore()

  await moveVoiceHistory(from, to)
  const moved = await readVoiceHistory(voiceRecordPrefix(to))
  // Both sorts of record come back in one list, by time; within the same millisecond their order,
  // 1 and 2, decides.
  expect(moved.map(({ text, temporary }) => [text, temporary])).toEqual([
    ['Hello', undefined],
    ['Hi', true],
  ])
  await deleteVoiceHistory(moved)
  expect(await readVoiceHistory('voice:')).toEqual([])
})

const seen = {} as { app: AppState; folder: string | null; call: VoiceTarget }
function Call() {
  seen.call = useVoiceTarget()
  return null
}
function Window({ calls }: { calls: boolean }) {
  seen.app = useApp()
  seen.folder = useHost(({ state }) => state.workspace)
  return calls && <Call />
}

// With '/work' the owner is the one the call began with, so `finish` opens 'first' again. With
// '/elsewhere' the workspace differs, `finish` returns early, and 'second' stays open.
test.each([
  ['/work', 'first'],
  ['/elsewhere', 'second'],
])('a call that ends in %s leaves the person at the %s conversation', async (workspace, ends) => {
  const world = createWorld()
  for (const id of ['first', 'second']) world.thread(id)
  // Without the call at first, because 'first' must be open before the hook chooses.
  const { show, tell } = showInWindow(<Window calls={false} />, { world })
  await expect.poll(() => seen.app.threads).toBe(2)
  seen.app.open('first')
  show(<Window calls />)
  world.folder = workspace
  tell(hostState({ workspace }))
  await expect.poll(() => seen.folder).toBe(workspace)
  await expect.poll(() => seen.app.threads).toBe(2)
  seen.app.open('second')
  seen.call.finish()
  await expect.poll(() => seen.app.activeId).toBe(ends)
})

test('a call from the view of a Vuzez that has no conversation yet belongs to the composer behind it', () => {
  const page = (calls: boolean) => (
    <div data-vuzez-full="">
      <div data-voice-composer="new" />
      <Window calls={calls} />
    </div>
  )
  // Drawn once without the call, so that the composer is in the document when the hook looks for
  // it.
  showInWindow(page(false)).show(page(true))
  expect(seen.call.target).toMatchObject({ threadId: null, composerKey: 'new' })
})

test('a call goes on in the conversation that its draft has become', async () => {
  const world = createWorld()
  for (const id of ['begun', 'other']) world.thread(id)
  const draft = (calls: boolean) => (
    <div data-conversation="">
      <div data-voice-composer="new" />
      <Window calls={calls} />
    </div>
  )
  const { show } = showInWindow(draft(false), { world })
  await expect.poll(() => seen.app.threads).toBe(2)
  show(draft(true))
  const from = seen.call.target!
  // Nothing has been recorded here; what counts is that the move is told, which gives the running
  // call its new key and id.
  await moveVoiceHistory(from, { ...from, composerKey: 'begun', threadId: 'begun' })
  await expect.poll(() => seen.call.target).toEqual({ ...from, composerKey: 'begun', threadId: 'begun' })
  seen.app.open('other')
  seen.call.finish()
  await expect.poll(() => seen.app.activeId).toBe('begun')
})
