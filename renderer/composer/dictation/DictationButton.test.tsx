import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { DictationButton } from './DictationButton.tsx'

it('Escape takes a dictation back, gives the microphone back and goes no further', async () => {
  const silence = new AudioContext().createMediaStreamDestination().stream
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(silence)
  const world = createWorld()
  world.answer = (line) => (line === 'GET /v1/voice' ? ok({ upload_available: true }) : undefined)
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
