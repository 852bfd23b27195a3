import { expect, it, onTestFinished } from 'vitest'
import { mountMcpAppDocument } from './mount.ts'

it('makes the page that of the app, which starts when the page says that it is loaded', async () => {
  const { head, body, documentElement: root } = document
  const before = { head: head.innerHTML, nodes: [...body.childNodes] }
  const ran: string[] = []
  Object.assign(window, { ran })
  onTestFinished(() => {
    body.replaceChildren(...before.nodes)
    for (const made of head.querySelectorAll('[data-mcp-app-style], [data-mcp-app-data]')) made.remove()
    for (const name of ['class', 'data-mode']) root.removeAttribute(name)
    window.onload = null
  })
  mountMcpAppDocument(`
    <html class="night" data-mode="wide" onclick="ran.push('root')">
    <head><meta http-equiv="refresh" content="0"><link rel="stylesheet" href="/a.css"><style>#app { color: rgb(1, 2, 3) }</style>
    <script type="application/json" id="config">{ "a": 1 }</script>
    <script>addEventListener('DOMContentLoaded', () => ran.push('ready ' + JSON.parse(config.textContent).a), { once: true })</script>
    <script>window.onload = () => ran.push('loaded')</script></head>
    <body><p id="app">App</p><iframe src="/x"></iframe>
    <script type="module">ran.push('module')</script>
    <script src="data:text/javascript,ran.push('elsewhere')">ran.push('beside it')</script>
    <script type="text/JavaScript; charset=utf-8">ran.push(app.textContent)</script></body>`)
  await expect.poll(() => ran.at(-1)).toBe('loaded')
  expect(ran).toEqual(['App', 'module', 'ready 1', 'loaded'])
  expect([root.className, root.dataset.mode, root.hasAttribute('onclick')]).toEqual(['night', 'wide', false])
  expect(getComputedStyle(document.getElementById('app')!).color).toBe('rgb(1, 2, 3)')
  expect(document.querySelectorAll('body iframe, link[href="/a.css"], meta[http-equiv="refresh"]').length).toBe(0)
})
