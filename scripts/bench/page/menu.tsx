/** Runs in a page: a long menu of the kit beside as many plain buttons in a plain popover, each opened by its button. */
import '#core/look/index.css'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { SearchIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { menuClasses } from '#renderer/kit/menu/menuClasses.ts'

const labels = Array.from({ length: 200 }, (_, n) => `Search ${n}`)

function PlainPopover() {
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <button type="button" onClick={() => setIsOpen(true)}>
        Open
      </button>
      {isOpen && <PlainItems />}
    </>
  )
}

function PlainItems() {
  const popover = useRef<HTMLDivElement>(null)
  useEffect(() => popover.current?.showPopover(), [])
  return (
    <div popover="manual" ref={popover} className={menuClasses.popup}>
      {labels.map((label) => (
        <button type="button" key={label} onClick={() => {}} className={menuClasses.item}>
          <SearchIcon />
          <span className={menuClasses.text}>{label}</span>
          <span className={menuClasses.shortcut}>Ctrl+F</span>
        </button>
      ))}
    </div>
  )
}

const KitMenu = () => (
  <Menu trigger={<button type="button">Open</button>}>
    {labels.map((label) => (
      <MenuItem key={label} label={label} icon={<SearchIcon />} shortcut="Ctrl+F" onClick={() => {}} />
    ))}
  </Menu>
)

async function open(what: ReactNode): Promise<number> {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  flushSync(() => root.render(what))
  await new Promise((done) => setTimeout(done, 20))
  const began = performance.now()
  flushSync(() => host.querySelector('button')!.click())
  host.getBoundingClientRect()
  // What has been put off to the end of the task counts too: the focus, for one.
  await null
  host.getBoundingClientRect()
  const took = performance.now() - began
  if (!host.querySelector(':popover-open')) throw new Error('Nothing has opened.')
  root.unmount()
  host.remove()
  await new Promise((done) => setTimeout(done, 20))
  return took
}

/** Milliseconds of each round. They take turns, so that a busy computer slows both. */
export async function measure(rounds: number) {
  const plain: number[] = []
  const kit: number[] = []
  for (let round = -3; round < rounds; round++) {
    const took = [await open(<PlainPopover />), await open(<KitMenu />)] as const
    if (round < 0) continue
    plain.push(took[0])
    kit.push(took[1])
  }
  return { plain, kit }
}

Object.assign(globalThis, { measure })
