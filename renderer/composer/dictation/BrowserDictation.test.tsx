/*
 * Plays the browser's part by hand: a fake `SpeechRecognition` stands in for the global one, and
 * the test calls the handlers that the component has put on it. One mounted component goes through
 * three dictations in turn, stopped, cancelled and refused, so the call counts of a later step
 * include the earlier ones.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { BrowserDictation } from './BrowserDictation.tsx'

/**
 * `['Old.', true]` becomes the array `[{ transcript: 'Old.' }]` with `isFinal` set on the array
 * itself, the shape in which the component reads a result.
 */
const heard = (...pieces: [transcript: string, isFinal: boolean][]) =>
  pieces.map(([transcript, isFinal]) => Object.assign([{ transcript }], { isFinal }))

class Recognition {
  /**
   * Each start makes a new one, so this has to be read after the click.
   */
  static last: Recognition
  onresult: (event: object) => void = () => {}
  onerror: (event: object) => void = () => {}
  onend = () => {}
  start = vi.fn()
  stop = vi.fn(() => this.onend())
  abort = vi.fn()
  constructor() {
    Recognition.last = this
  }
}

it('gives words as soon as they are certain, shows the others, and takes none back after Escape', async () => {
  vi.stubGlobal('SpeechRecognition', Recognition)
  const onText = vi.fn()
  showInWindow(<BrowserDictation disabled={false} onText={onText} />)
  const dictate = page.getByRole('button', { name: 'Dictate' })
  const listening = page.getByRole('button', { name: 'Listening. Stop dictation' })
  await userEvent.click(dictate)
  const { last } = Recognition
  // `resultIndex` 1 passes over 'Old.'; of the rest only the final piece reaches `onText`,
  // trimmed.
  last.onresult({ resultIndex: 1, results: heard(['Old.', true], [' Ahoy. ', true], ['and th', false]) })
  await expect.element(listening).toHaveTextContent('and th')
  expect(onText.mock.calls).toEqual([['Ahoy.']])
  await userEvent.click(listening)
  await expect.element(dictate).toBeVisible()

  await userEvent.click(dictate)
  await expect.element(listening).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(dictate).toBeVisible()
  // The handler is null because cancelling takes it off; the single `onText` call is still that of
  // the first dictation.
  expect([Recognition.last.abort.mock.calls.length, Recognition.last.onresult, onText.mock.calls.length]).toEqual([
    ...[1, null, 1],
  ])

  await userEvent.click(dictate)
  Recognition.last.onerror({ error: 'not-allowed' })
  Recognition.last.onend()
  await expect.element(page.getByText('isn’t allowed to use the microphone')).toBeVisible()
})
