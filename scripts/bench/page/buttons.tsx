/** Runs in a page: many icon buttons of the kit beside as many plain ones, from `render` to after layout. */
import type { ComponentType } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SearchIcon } from '#renderer/kit/icons/icons.ts'

const Plain = ({ label }: { label: string }) => (
  <button type="button" aria-label={label}>
    <SearchIcon />
  </button>
)
const Kit = ({ label }: { label: string }) => <IconButton label={label} icon={<SearchIcon />} />

async function show(Button: ComponentType<{ label: string }>, count: number): Promise<number> {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  const labels = Array.from({ length: count }, (_, n) => `Search ${n}`)
  const began = performance.now()
  flushSync(() => root.render(labels.map((label) => <Button key={label} label={label} />)))
  host.getBoundingClientRect()
  // What the kit has put off to the end of the task counts too.
  await null
  host.getBoundingClientRect()
  const took = performance.now() - began
  root.unmount()
  host.remove()
  await new Promise((done) => setTimeout(done, 20))
  return took
}

/** Milliseconds of each round. They take turns, so that a busy computer slows both. */
export async function measure(count: number, rounds: number) {
  const plain: number[] = []
  const kit: number[] = []
  for (let round = -3; round < rounds; round++) {
    const took = [await show(Plain, count), await show(Kit, count)] as const
    if (round < 0) continue
    plain.push(took[0])
    kit.push(took[1])
  }
  return { plain, kit }
}

Object.assign(globalThis, { measure })
