/*
 * Runs the companion game both as plain state functions and through its component. The helper
 * feeds a swimming rule into the stepper until the game ends or a simulated minute has passed, and
 * the tests compare what different rules lead to. The last test drives CompanionHero with real
 * presses and keys.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { CompanionHero } from './CompanionHero.tsx'
import { type CompanionGameState, newCompanionGame, stepCompanionGame, swimCompanionGame } from './game.ts'

/** Plays until it is over, or for a minute. */
function play(swims: (state: CompanionGameState) => boolean) {
  let state = newCompanionGame()
  let seconds = 0
  for (; !state.over && seconds < 60; seconds += 1 / 60) {
    // A swim is applied before the step of the same frame, and the fixed 0.5 in place of chance
    // keeps runs repeatable.
    state = stepCompanionGame(swims(state) ? swimCompanionGame(state) : state, 1 / 60, () => 0.5)
    expect(state.x).toBeLessThanOrEqual(204.8)
  }
  return { ...state, seconds }
}

test('who does nothing sinks before the first gate; who swims through the gaps scores', () => {
  const sunk = play(() => false)
  expect(sunk).toMatchObject({ over: true, score: 0 })
  expect(sunk.seconds).toBeCloseTo(1.05, 1)
  // Still not being over means that this rule lasted the whole simulated minute.
  const swum = play(({ y, velocity }) => y > 185 && velocity > 0)
  expect(swum).toMatchObject({ over: false })
  expect(swum.score).toBeGreaterThan(20)
  expect(play(({ velocity }) => velocity > -100)).toMatchObject({ over: true, score: 0 })
})

test('a page that stood still goes on where it was', () => {
  const state = newCompanionGame()
  // Half a second has to move the game no further than 1/30 of a second does, so a long pause
  // can't sink it.
  expect(stepCompanionGame(state, 0.5)).toEqual(stepCompanionGame(state, 1 / 30))
})

test('three presses in a row open the game, which is played and left by keys', async () => {
  showInWindow(<CompanionHero name="Otto" />)
  const hero = page.getByRole('button', { name: 'Interact with Otto' })
  await hero.tripleClick()
  const field = page.getByRole('application', { name: 'Interact with Otto' })
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard(' ')
  await expect.element(field).toHaveAttribute('data-state', 'running')
  await expect.element(page.getByRole('status').getByText('Dive ended. Score: 0')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(hero).toHaveFocus()
})
