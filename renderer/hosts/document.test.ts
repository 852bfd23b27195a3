/*
 * Shows documents in the very page that runs the tests, then looks at what ran, what is styled and
 * what is left. `keepPage` therefore has to come before `showDocument`: it notes the page as it
 * was and restores it when the test ends. Scripts in the shown document report through
 * `window.ran`. The last test concerns `createStorage` alone and needs none of this.
 */
import { expect, it, onTestFinished } from 'vitest'
import { showDocument } from './document.ts'
import { createStorage } from './storage.ts'

/** What ran, and in which order. */
function keepPage(): string[] {
  const { head, body, documentElement: root } = document
  const nodes = [...body.childNodes]
  const attributes = [root, body].map((element) => [...element.attributes].map(({ name, value }) => [name, value]))
  // Read now, because `showDocument` puts its own function in place of both.
  const { write, writeln } = document
  onTestFinished(() => {
    Object.assign(document, { write, writeln })
    // An `onload` on the body is a handler of the window, and must not fire in a later test.
    window.onload = null
    body.replaceChildren(...nodes)
    for (const made of head.querySelectorAll('[data-widget-style], [data-widget-data]')) made.remove()
    for (const [at, element] of [root, body].entries()) {
      // Copied first, since `attributes` is live and removing from it while walking would skip
      // some.
      for (const { name } of [...element.attributes]) element.removeAttribute(name)
      for (const [name, value] of attributes[at]!) element.setAttribute(name!, value!)
    }
  })
  // The very array that the scripts push to, so the test sees what comes later.
  return Object.assign(window, { ran: [] as string[] }).ran
}

it('makes the page that of the document, which starts as if it had come by itself', async () => {
  const ran = keepPage()
  // Set beforehand, to see that the document's own `style` is added to it and doesn't replace it.
  document.documentElement.style.setProperty('--ours', 'red')
  showDocument(
    `<html class="night" style="--own: blue">
    <head><meta http-equiv="refresh" content="0"><base href="/x/"><link rel="stylesheet" href="/a.css">
    <style>body > #app { color: rgb(1, 2, 3) }</style>
    <script type="application/json" id="config">{ "a": 1 }</script>
    <script>addEventListener('DOMContentLoaded', () => ran.push('ready ' + JSON.parse(config.textContent).a), { once: true })</script></head>
    <body onload="ran.push('loaded')"><p id="app">App</p><iframe src="/x"></iframe><object></object>
    <footer>© <script>document.write(2026, ' <b>Us</b>')</script>, here</footer>
    <script type="module">ran.push('module')</script>
    <script src="data:text/javascript,ran.push('elsewhere')">ran.push('beside it')</script>
    <script type="text/JavaScript; charset=utf-8">ran.push(app.textContent)</script></body>`,
    'widget',
  )
  // Modules run later than the call, and 'loaded' comes from the last of them, so this has to
  // wait.
  await expect.poll(() => ran.at(-1)).toBe('loaded')
  // The classic script runs during the call, though it stands behind the module. 'elsewhere' and
  // 'beside it' are both missing, as a script with `src` is removed together with its text.
  expect(ran).toEqual(['App', 'module', 'ready 1', 'loaded'])
  // Its source would count as text of the footer. What it wrote stands before it and stays.
  document.querySelector('footer script')!.remove()
  expect(document.querySelector('footer')!.textContent).toBe('© 2026 Us, here')
  const { className, style } = document.documentElement
  expect([className, style.getPropertyValue('--ours'), style.getPropertyValue('--own')]).toEqual([
    'night',
    'red',
    'blue',
  ])
  expect(getComputedStyle(document.getElementById('app')!).color).toBe('rgb(1, 2, 3)')
  const others = 'base, iframe, object, link[href="/a.css"], meta[http-equiv="refresh"]'
  expect(document.querySelectorAll(others).length).toBe(0)
})

it('leaves nothing of the document before', () => {
  keepPage()
  showDocument('<style>p { color: red }</style><p>One</p>', 'widget')
  showDocument('<style>b { color: red }</style><p>Two</p>', 'widget')
  expect(document.body.textContent).toBe('Two')
  // One and not two: the second call removes the style that the first had marked for the same
  // owner.
  expect(document.head.querySelectorAll('[data-widget-style]').length).toBe(1)
})

it('keeps what a page without an origin puts away, as the real storage does', () => {
  const storage = createStorage()
  // A number comes back as the string '1'. An empty string stays one, while a missing key gives
  // null.
  storage.setItem('a', 1 as never)
  storage.setItem('b', '')
  expect([storage.length, storage.key(0), storage.getItem('a'), storage.getItem('b'), storage.getItem('c')]).toEqual([
    ...[2, 'a', '1', '', null],
  ])
  storage.clear()
  expect(storage.getItem('a')).toBeNull()
})
