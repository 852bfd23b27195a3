/*
 * Goes through dictation with the Engine from the button to the outcome, in a real page. The first
 * tests run the real `dictate` over a replaced `getUserMedia` and a fake host, and look at
 * cancelling and at what is said on failure. The last one replaces `dictate` for one call, so that
 * it can choose the moment of the outcome and see who has the focus afterwards.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { mayTakeFocus } from '#renderer/foundation/page/personWaits.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { DictationButton } from './DictationButton.tsx'
import { dictate, type Outcome } from './dictate.ts'

// With `spy` the real module keeps working, and a single test can still replace `dictate` for one
// call.
vi.mock('./dictate.ts', { spy: true })

/**
 * With the default answer the ready button is shown; `upload_available: false` leads to the setup
 * popover.
 */
function createVoiceWorld(voice: object = { upload_available: true }) {
  const world = createWorld()
  world.answer = (line) => (line === 'GET /v1/voice' ? ok(voice) : undefined)
  return world
}

it('Escape takes a dictation back, gives the microphone back and goes no further', async () => {
  // A real stream with nothing connected to it: it needs neither a device nor a permission, and
  // its track shows whether it was ended.
  const silence = new AudioContext().createMediaStreamDestination().stream
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(silence)
  const world = createVoiceWorld()
  const host = { startVoice: vi.fn(async () => true), stopVoice: vi.fn(async () => {}) }
  const [onText, onEscape] = [vi.fn(), vi.fn()]
  // Listens on the window without capture. The pill catches Escape there in the capture phase and
  // stops it, so this one must stay uncalled.
  addEventListener('keydown', onEscape, { once: true })
  showInWindow(<DictationButton disabled={false} onText={onText} />, { world, host })

  await userEvent.click(page.getByRole('button', { name: 'Dictate' }))
  await expect.element(page.getByRole('button', { name: 'Listening. Stop dictation' })).toHaveFocus()
  expect(host.stopVoice).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('button', { name: 'Dictate' })).toHaveFocus()
  // Giving back is asked for twice on this path, by the abort listener and by the `finally` in
  // `record`, yet the host is to hear of it once. Polled, as it needn't have happened when the
  // button is back.
  await expect.poll(() => host.stopVoice.mock.calls.length).toBe(1)
  expect([silence.getTracks()[0]!.readyState, onText.mock.calls, onEscape.mock.calls]).toEqual(['ended', [], []])
})

// The first two names have a text of their own; 'AbortError' stands for the rest, which get the
// general one.
it.each([
  ['NotFoundError', 'There is no microphone.'],
  ['NotAllowedError', 'Ridavuz isn’t allowed to use the microphone.'],
  ['AbortError', 'Couldn’t turn your speech into text.'],
])('says what it lacks on %s', async (name, words) => {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new DOMException('No.', name))
  const host = { startVoice: async () => true, stopVoice: async () => {} }
  showInWindow(<DictationButton disabled={false} onText={vi.fn()} />, { world: createVoiceWorld(), host })
  await userEvent.click(page.getByRole('button', { name: 'Dictate' }))
  await expect.element(page.getByText(words)).toBeVisible()
})

// `upload_available` is false here as well, which alone would offer to connect a model. The
// missing program takes precedence over it.
it('names the program that should listen and isn’t there, which no provider could take the place of', async () => {
  const world = createVoiceWorld({ upload_available: false, asr: { kind: 'none', missing: 'my-ears' } })
  showInWindow(<DictationButton disabled={false} onText={vi.fn()} />, { world })
  await userEvent.click(page.getByRole('button', { name: 'Dictate' }))
  await expect.element(page.getByText('names my-ears for dictation')).toBeVisible()
  expect(page.getByRole('button', { name: 'Connect a model' }).elements()).toEqual([])
})

it.each<[string, Outcome, goesOn: boolean]>([
  ['words come to who waits for them', { text: 'Ahoy' }, false],
  ['words leave the focus with who writes elsewhere', { text: 'Ahoy' }, true],
  ['a failure gives the button back to who waits', { trouble: 'composer.voice_failed' }, false],
  ['a failure leaves the focus with who writes elsewhere', { trouble: 'composer.voice_failed' }, true],
])('%s', async (_, outcome, goesOn) => {
  // Replaced by the promise's own `resolve` in the next line, so the test decides when the
  // dictation ends.
  let end = (_outcome: Outcome) => {}
  const ended = new Promise<Outcome>((resolve) => (end = resolve))
  // The fake reports 'recording' before it even returns, and 'transcribing' on stop, so the pill
  // goes through its phases without a microphone.
  vi.mocked(dictate).mockImplementationOnce(({ phase }) => {
    phase('recording')
    return { ended, stop: () => phase('transcribing'), cancel() {} }
  })
  // `mayTakeFocus` is asked inside `onText`, because its answer holds for the call that brings the
  // words.
  const mayFocus: boolean[] = []
  const button = <DictationButton disabled={false} onText={() => mayFocus.push(mayTakeFocus())} />
  showInWindow([<input key="other" aria-label="Elsewhere" />, <span key="button">{button}</span>], {
    world: createVoiceWorld(),
  })
  const [dictation, elsewhere] = [page.getByRole('button', { name: 'Dictate' }), page.getByLabelText('Elsewhere')]
  await userEvent.click(dictation)
  await userEvent.click(page.getByRole('button', { name: 'Listening. Stop dictation' }))
  // Comes after the press on stop, from which the component counts whether the person still waits.
  if (goesOn) await userEvent.click(elsewhere)
  end(outcome)
  await expect.element(dictation).toBeVisible()
  // Leaves a frame for a focus that is moved after the button is drawn, so that a wrong move would
  // be seen.
  await new Promise(requestAnimationFrame)
  if (goesOn) await expect.element(elsewhere).toHaveFocus()
  else if ('trouble' in (outcome as object)) await expect.element(dictation).toHaveFocus()
  // Words for someone who waits give `[true]`, for someone who went on `[false]`; a failure never
  // calls `onText` and gives an empty list.
  expect(mayFocus).toEqual('text' in (outcome as object) ? [!goesOn] : [])
})
