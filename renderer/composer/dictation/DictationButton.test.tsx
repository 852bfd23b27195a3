import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { mayTakeFocus } from '#renderer/foundation/page/personWaits.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { DictationButton } from './DictationButton.tsx'
import { dictate, type Outcome } from './dictate.ts'

vi.mock('./dictate.ts', { spy: true })

function createVoiceWorld() {
  const world = createWorld()
  world.answer = (line) => (line === 'GET /v1/voice' ? ok({ upload_available: true }) : undefined)
  return world
}

it('Escape takes a dictation back, gives the microphone back and goes no further', async () => {
  const silence = new AudioContext().createMediaStreamDestination().stream
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(silence)
  const world = createVoiceWorld()
  const host = { startVoice: vi.fn(async () => true), stopVoice: vi.fn(async () => {}) }
  const [onText, onEscape] = [vi.fn(), vi.fn()]
  addEventListener('keydown', onEscape, { once: true })
  showInWindow(<DictationButton disabled={false} onText={onText} />, { world, host })

  await userEvent.click(page.getByRole('button', { name: 'Dictate' }))
  await expect.element(page.getByRole('button', { name: 'Listening. Stop dictation' })).toHaveFocus()
  expect(host.stopVoice).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('button', { name: 'Dictate' })).toHaveFocus()
  await expect.poll(() => host.stopVoice.mock.calls.length).toBe(1)
  expect([silence.getTracks()[0]!.readyState, onText.mock.calls, onEscape.mock.calls]).toEqual(['ended', [], []])
})

it.each<[string, Outcome, goesOn: boolean]>([
  ['words come to who waits for them', { text: 'Ahoy' }, false],
  ['words leave the focus with who writes elsewhere', { text: 'Ahoy' }, true],
  ['a failure gives the button back to who waits', { trouble: 'composer.voice_failed' }, false],
  ['a failure leaves the focus with who writes elsewhere', { trouble: 'composer.voice_failed' }, true],
])('%s', async (_, outcome, goesOn) => {
  let end = (_outcome: Outcome) => {}
  const ended = new Promise<Outcome>((resolve) => (end = resolve))
  vi.mocked(dictate).mockImplementationOnce(({ phase }) => {
    phase('recording')
    return { ended, stop: () => phase('transcribing'), cancel() {} }
  })
  const mayFocus: boolean[] = []
  const button = <DictationButton disabled={false} onText={() => mayFocus.push(mayTakeFocus())} />
  showInWindow([<input key="other" aria-label="Elsewhere" />, <span key="button">{button}</span>], {
    world: createVoiceWorld(),
  })
  const [dictation, elsewhere] = [page.getByRole('button', { name: 'Dictate' }), page.getByLabelText('Elsewhere')]
  await userEvent.click(dictation)
  await userEvent.click(page.getByRole('button', { name: 'Listening. Stop dictation' }))
  if (goesOn) await userEvent.click(elsewhere)
  end(outcome)
  await expect.element(dictation).toBeVisible()
  await new Promise(requestAnimationFrame)
  if (goesOn) await expect.element(elsewhere).toHaveFocus()
  else if ('trouble' in (outcome as object)) await expect.element(dictation).toHaveFocus()
  expect(mayFocus).toEqual('text' in (outcome as object) ? [!goesOn] : [])
})
