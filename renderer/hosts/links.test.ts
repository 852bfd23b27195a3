/*
 * Sends presses to links and looks at whether their default is prevented, first through `stayHere`
 * directly, then through an interface drawn by `drawInterface`.
 */
import { createElement, type MouseEvent as Press } from 'react'
import { expect, onTestFinished, test } from 'vitest'
import { stayHere } from './links.ts'
import { drawInterface } from './plugin/draw.tsx'

/**
 * Without `cancelable`, `preventDefault` would do nothing and every press would look as if it were
 * let through.
 */
const press = (element: Element) => element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))

test.each([
  ['<a href="https://example.org/">x</a>', true],
  ['<a href="">x</a>', true],
  ['<a href="items"><b>x</b></a>', true],
  ['<svg><a xlink:href="/"><text>x</text></a></svg>', true],
  ['<a href=" #top">x</a>', false],
  ['<a>x</a>', false],
  ['<p>x</p>', false],
])('a press on %s is kept from leading away: %s', (html, isKept) => {
  const place = document.body.appendChild(document.createElement('div'))
  place.innerHTML = html
  // Whatever it is, this page must not follow it.
  const isStopped: boolean[] = []
  const look = (event: Event) => {
    stayHere(event)
    // Noted before the line below prevents every press, which would make all of them true.
    isStopped.push(event.defaultPrevented)
    event.preventDefault()
  }
  addEventListener('click', look)
  onTestFinished(() => {
    removeEventListener('click', look)
    place.remove()
  })
  // The last in document order is the innermost here, such as the `b` within the link, so the
  // press has to find its link from inside.
  const inmost = [...place.querySelectorAll('*')].at(-1)!
  press(inmost)
  expect(isStopped).toEqual([isKept])
})

test('a plugin’s link whose press is heard by nobody else doesn’t lead away either', async () => {
  const place = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => place.remove())
  place.id = 'plugin-root'
  const heard: boolean[] = []
  function onClick(event: Press) {
    heard.push(event.defaultPrevented)
    event.stopPropagation()
  }
  const component = () => createElement('a', { href: 'items', onClick }, 'x')
  drawInterface([{ entry: { name: 'workpane.panel' }, component }], () => {})
  place.addEventListener('click', (event) => {
    heard.push(event.defaultPrevented)
    event.preventDefault()
  })
  await expect.poll(() => place.querySelector('a')).not.toBeNull()
  press(place.querySelector('a')!)
  // The plugin's handler hears the press first, not yet prevented; the listener on the surrounding
  // element hears it prevented, although the handler stopped it from going further.
  expect(heard).toEqual([false, true])
})
