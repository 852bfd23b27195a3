import { expect, it } from 'vitest'
import { renderWidget } from './render.ts'
import { applyWidgetTheme } from './theme.ts'

it('runs what is written in a document and takes nothing from elsewhere', () => {
  const root = document.body.appendChild(document.createElement('div'))
  const ran: string[] = []
  Object.assign(window, { ran })
  const html = (name: string) => `
    <head><base href="/x/"><style>#made { color: rgb(1, 2, 3) }</style><script>ran.push('${name} head')</script></head>
    <body><p id="made">${name}</p><link rel="stylesheet" href="/a.css"><iframe></iframe><object></object>
    <script src="data:text/javascript,ran.push('source')"></script><script type="text/plain">ran.push('data')</script>
    <script>ran.push(document.getElementById('made').textContent)</script></body>`
  renderWidget(root, html('one'))
  renderWidget(root, html('two'))
  expect(ran).toEqual(['one head', 'one', 'two head', 'two'])
  expect(document.querySelectorAll('base, iframe, object, link[href="/a.css"]').length).toBe(0)
  expect(document.head.querySelectorAll('[data-widget-style]').length).toBe(1)
  expect(getComputedStyle(root.querySelector('#made')!).color).toBe('rgb(1, 2, 3)')
  root.remove()
})

it('takes colours, and no rules that come with them', () => {
  const { style, dataset } = document.documentElement
  applyWidgetTheme({ theme: 'light', vars: { '--good': ' red ', '--bad': 'red; display: none', color: 'red' } })
  expect([style.getPropertyValue('--good'), style.getPropertyValue('--bad'), style.color]).toEqual(['red', '', ''])
  applyWidgetTheme({ theme: 'other', vars: ['red'] })
  expect(dataset.theme).toBe('light')
})
