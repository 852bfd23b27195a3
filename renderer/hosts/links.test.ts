import { expect, onTestFinished, test } from 'vitest'
import { stayHere } from './links.ts'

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
    isStopped.push(event.defaultPrevented)
    event.preventDefault()
  }
  addEventListener('click', look)
  onTestFinished(() => {
    removeEventListener('click', look)
    place.remove()
  })
  const inmost = [...place.querySelectorAll('*')].at(-1)!
  inmost.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
  expect(isStopped).toEqual([isKept])
})
