/** Runs in a page: long lists of the kit beside rows that React alone draws and remembers, with keys pressed in each. */
import { createElement as h, memo, type ReactNode, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { Command, CommandInput, CommandItem, CommandList } from '#renderer/kit/pickers/command/Command.tsx'
import { Listbox } from '#renderer/kit/pickers/listbox/Listbox.tsx'

const rows = Array.from({ length: 5000 }, (_, at) => ({ value: `row-${at}`, label: `Row ${at.toString(2)}` }))

interface PlainRowProps {
  id: string
  label: string
  selected?: boolean
  hidden?: boolean
}

/** The attributes that a row of the kit changes, and nothing else. */
const PlainRow = memo(({ id, label, selected = false, hidden = false }: PlainRowProps) =>
  h(
    'div',
    { role: 'option', id, hidden, 'aria-selected': selected, 'data-selected': selected ? '' : undefined, tabIndex: -1 },
    label,
  ),
)

function PlainChoice(): ReactNode {
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  const toggleAll = () => setChosen(chosen.size ? new Set() : new Set(rows.map(({ value }) => value)))
  const drawn = rows.map(({ value, label }) =>
    h(PlainRow, { key: value, id: value, label, selected: chosen.has(value) }),
  )
  return h('div', { role: 'listbox', tabIndex: 0, onKeyDown: toggleAll }, drawn)
}

function PlainSearch(): ReactNode {
  const [query, setQuery] = useState('')
  const drawn = rows.map(({ value, label }) =>
    h(PlainRow, { key: value, id: value, label, hidden: !label.toLowerCase().includes(query) }),
  )
  const field = h('input', { value: query, onChange: ({ target }) => setQuery(target.value) })
  return h('div', {}, field, h('div', { role: 'listbox' }, drawn))
}

/** Outside, so that the page's own part of the work is the same: none. */
const commandRows = rows.map(({ value, label }) => h(CommandItem, { key: value, value, label }, label))

const lists = {
  choice: () => h(Listbox, { items: rows, multiple: true }),
  plainChoice: () => h(PlainChoice),
  search: () => h(Command, { filter: 'contains' }, h(CommandInput), h(CommandList, {}, commandRows)),
  plainSearch: () => h(PlainSearch),
}

/** Milliseconds that the next picture takes, without the wait for its turn. */
const drawFrame = () =>
  new Promise<number>((done) =>
    requestAnimationFrame(() => {
      const began = performance.now()
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => done(performance.now() - began)
      port2.postMessage(null)
    }),
  )

async function time(run: () => void): Promise<number> {
  await drawFrame()
  const began = performance.now()
  flushSync(run)
  await null
  // Here, because the browser may also do it before the frame begins, where nobody measures.
  document.body.getBoundingClientRect()
  const worked = performance.now() - began
  return worked + (await drawFrame())
}

/** A letter replaces what the field holds; "all" is Control and A. */
function press(target: HTMLElement, key: string) {
  const [name, ctrlKey] = key === 'all' ? ['a', true] : [key, false]
  target.dispatchEvent(new KeyboardEvent('keydown', { key: name, ctrlKey, bubbles: true, cancelable: true }))
  if (!(target instanceof HTMLInputElement) || name.length > 1) return
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(target, name)
  target.dispatchEvent(new Event('input', { bubbles: true }))
}

async function show(list: keyof typeof lists) {
  const host = document.body.appendChild(document.createElement('div'))
  host.style.cssText = 'height: 300px; overflow: auto'
  flushSync(() => createRoot(host).render(lists[list]()))
  await drawFrame()
  const focus = () => host.querySelector<HTMLElement>('input:not([aria-hidden]), [tabindex="0"]')!.focus()
  return { focus, times: [] as number[] }
}

/**
 * Milliseconds of work from the keys of a round to the pictures that show what they have changed, for each of the lists. They
 * take turns, so that a busy computer slows all of them.
 */
export async function measure(names: (keyof typeof lists)[], keys: string[], rounds: number): Promise<number[][]> {
  const shown = []
  for (const name of names) shown.push(await show(name))
  for (let round = -2; round < rounds; round++) {
    for (const { focus, times } of shown) {
      let took = 0
      for (const key of keys) {
        focus()
        await new Promise((done) => setTimeout(done, 20))
        took += await time(() => press(document.activeElement as HTMLElement, key))
      }
      if (round >= 0) times.push(took)
    }
  }
  document.body.replaceChildren()
  return shown.map(({ times }) => times)
}

Object.assign(globalThis, { measure })
