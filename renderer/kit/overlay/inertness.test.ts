import { expect, it, onTestFinished } from 'vitest'
import { startExitTransition } from '#renderer/kit/core/focus/transitions.ts'
import { inertOutside } from './inertness.ts'

const add = () => {
  const el = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => el.remove())
  return el
}

it.each<[string, (page: HTMLElement) => unknown, boolean]>([
  ['left alone', () => {}, false],
  ['made inert by its property', (page) => (page.inert = true), true],
  ['made inert by its attribute, as React does', (page) => page.setAttribute('inert', ''), true],
  ['on its way out for a while', (page) => startExitTransition(page, () => {})(), false],
])('what was %s behind a modal is afterwards as the page wants it', (_, meanwhile, staysInert) => {
  const page = add()
  const release = inertOutside([add()])
  meanwhile(page)
  release.keep(add())()
  expect(page.inert).toBe(true)
  release()
  expect(page.inert).toBe(staysInert)
})
