/** Runs in a page: a list of the kit beside rows that React alone draws and remembers, each with keys pressed in it. */
import { memo, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { Listbox } from '#renderer/kit/pickers/listbox/Listbox.tsx'

const rows = Array.from({ length: 5000 }, (_, at) => ({ value: `row-${at}`, label: `Row ${at}` }))

interface PlainRowProps {
  id: string
  label: string
  selected: boolean
}

const PlainRow = memo(({ id, label, selected }: PlainRowProps) => (
  // biome-ignore lint/a11y/useFocusableInteractive: only drawn, to be compared with
  <div role="option" id={id} aria-selected={selected} data-selected={selected ? '' : undefined}>
    {label}
  </div>
))

/** Control and A choose all rows, or none. */
function PlainList() {
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  const toggleAll = () => setChosen(chosen.size ? new Set() : new Set(rows.map(({ value }) => value)))
  return (
    <div role="listbox" aria-multiselectable tabIndex={0} onKeyDown={toggleAll}>
      {rows.map(({ value, label }) => (
        <PlainRow key={value} id={value} label={label} selected={chosen.has(value)} />
      ))}
    </div>
  )
}

const lists = { kit: () => <Listbox aria-label="Rows" items={rows} multiple />, plain: () => <PlainList /> }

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

/** Milliseconds of work from each key to the picture that shows what it changed. */
async function measure(list: keyof typeof lists, keys: KeyboardEventInit[]) {
  const host = document.body.appendChild(document.createElement('div'))
  host.style.cssText = 'height: 300px; overflow: auto'
  const root = createRoot(host)
  const time = async (run: () => void) => {
    await drawFrame()
    const began = performance.now()
    flushSync(run)
    await null
    const worked = performance.now() - began
    return worked + (await drawFrame())
  }
  const shown = await time(() => root.render(lists[list]()))
  await new Promise((done) => setTimeout(done, 300))
  host.querySelector<HTMLElement>('[tabindex="0"]')!.focus()
  const times: number[] = []
  for (const key of keys) {
    const event = new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...key })
    times.push(await time(() => void document.activeElement!.dispatchEvent(event)))
  }
  root.unmount()
  host.remove()
  return { shown, times }
}

Object.assign(globalThis, { measure })
