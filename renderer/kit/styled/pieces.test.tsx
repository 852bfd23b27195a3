/*
 * Checks avatars, status lines and chips in a real browser page, with the application's own style
 * sheet loaded because some results depend on layout and computed style. Each test draws into a
 * fresh React root through `show` and then reads the DOM, the roles or the sizes. What changes
 * later, such as a picture loading or a delay running out, is waited for; the rest is read at
 * once.
 */
import '#core/look/index.css'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import {
  AVATAR_HUES,
  Avatar,
  AvatarFallback,
  avatarHue,
  AvatarImage,
  AvatarRoot,
  AvatarStack,
} from './avatar/Avatar.tsx'
import { Chip } from './chip/Chip.tsx'
import { StatusLine, StatusLineButton } from './status/StatusLine.tsx'

let root: Root
let host: HTMLElement
/**
 * flushSync commits the tree before `show` returns, so the next line may read the DOM without
 * waiting. A second call updates the same root, and components keep their state unless their key
 * changes.
 */
const show = (node: ReactNode) => flushSync(() => root.render(node))

beforeEach(() => {
  root = createRoot((host = document.body.appendChild(document.createElement('div'))))
})
afterEach(() => {
  // React lets go of its tree first; emptying the body before that would pull the host away from
  // under a live root.
  root.unmount()
  document.body.replaceChildren()
})

describe('an avatar', () => {
  const picture = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>'

  it('shows the initial until the picture has loaded, and again when the next one is broken', async () => {
    const heard: string[] = []
    // Three cases: an address draws the picture with it, an empty string keeps the image part but
    // gives it no src, and undefined leaves the image part out.
    const showImage = (src?: string) =>
      show(
        <AvatarRoot onLoadingStatusChange={(status) => heard.push(status)}>
          {src === undefined ? null : <AvatarImage src={src || undefined} alt="" />}
          <AvatarFallback>É</AvatarFallback>
        </AvatarRoot>,
      )
    showImage(picture)
    // Read straight after the first render, before the picture can have reported that it loaded.
    expect(host.textContent).toBe('É')
    await vi.waitFor(() => expect(host.textContent).toBe(''))
    expect(getComputedStyle(host.querySelector('img')!).position).toBe('static')
    showImage('data:image/png,broken')
    await vi.waitFor(() => expect(host.textContent).toBe('É'))
    showImage(picture)
    await vi.waitFor(() => expect(host.textContent).toBe(''))
    // An image part without an address counts as an error, so the initial comes back just as it
    // does for broken data.
    showImage('')
    await vi.waitFor(() => expect(host.textContent).toBe('É'))
    showImage()
    await vi.waitFor(() => expect(heard.at(-1)).toBe('idle'))
    // One entry for each of the five steps above: loaded, broken, loaded, no address, no image
    // part. The "loading" reports in between are dropped, so their number and place don't matter
    // here.
    expect(heard.filter((status) => status !== 'loading')).toEqual(['loaded', 'error', 'loaded', 'error', 'idle'])
  })

  it('leaves a picture that is slow its time before something stands in its place', async () => {
    show(
      <AvatarRoot fallbackDelay={80}>
        <AvatarFallback>late</AvatarFallback>
      </AvatarRoot>,
    )
    // The 80 ms haven't passed yet, so nothing stands there; the wait on the next line sees the
    // text arrive.
    expect(host.textContent).toBe('')
    await vi.waitFor(() => expect(host.textContent).toBe('late'))
    // The new key makes React build a new avatar instead of updating the first, whose delay has
    // already run out. The fallback's own delay of 0 wins over the 5000 of its root.
    show(
      <AvatarRoot key="2" fallbackDelay={5000}>
        <AvatarFallback delay={0}>at once</AvatarFallback>
      </AvatarRoot>,
    )
    expect(host.textContent).toBe('at once')
  })

  it('is called by the name, and its colour follows the id', async () => {
    // The hue is the code point modulo six: an empty id gives the first, "b" is 98 and gives index
    // 2, and 0x1f40b is 128011 and gives index 1.
    expect([avatarHue(''), avatarHue('b'), avatarHue('\u{1F40B}')]).toEqual([
      AVATAR_HUES[0],
      AVATAR_HUES[98 % 6],
      AVATAR_HUES[0x1f40b % 6],
    ])
    show(
      <>
        <Avatar name="  élodie" id="b" />
        <Avatar name="Max" decorative />
      </>,
    )
    const named = page.getByRole('img', { name: 'élodie' })
    await expect.element(named).toHaveTextContent('É')
    expect(named.element().getAttribute('data-hue')).toBe(avatarHue('b'))
    // Nothing to read or to copy.
    expect(host.textContent).toBe('É')
    // A decorative avatar keeps its initial in an attribute, which is why the text above has the
    // "É" and no "M".
    expect(host.querySelector('[data-initials]')?.getAttribute('data-initials')).toBe('M')
  })

  it('stands behind the people when it is nobody', () => {
    show(
      <AvatarStack label="Here">
        <Avatar name="A" vuzez />
        <Avatar name="B" />
        <Avatar name="C" vuzez />
        <Avatar name="D" />
      </AvatarStack>,
    )
    // The two marked `vuzez` move behind the others, and within both groups the given order stays:
    // B, D, then A, C.
    expect(host.textContent).toBe('BDAC')
  })
})

it('tells a state by mark and word, or by the mark alone', async () => {
  show(
    <>
      <StatusLine state="running" word="Running" detail="12s" />
      <StatusLine state="resting" word="Idle" />
      <StatusLine state="resting" word="Unseen" markOnly />
      <StatusLine state="needs-you" word="Needs you" markOnly />
    </>,
  )
  // "Unseen" has a state without a mark, so with `markOnly` nothing is drawn for it. "Needs you"
  // has a mark and gives its word as the name of an image, not as text.
  expect(host.textContent).toBe('Running· 12sIdle')
  await expect.element(page.getByRole('img', { name: 'Needs you' })).toBeVisible()
})

it('cuts the words of a status line and of a chip where a column is too narrow for them', () => {
  const words = 'Waits for somebody who may allow this command'
  show(
    <div style={{ width: 280 }}>
      <StatusLine state="needs-you" word={words} detail="12 min" />
      <StatusLineButton state="needs-you" word="Needs you" detail={words} open={false} />
      <Chip>{words}</Chip>
    </div>,
  )
  // scrollWidth grows past the 280 px of the box as soon as one of the three sticks out, so
  // equality means that all were cut to fit.
  expect(host.firstElementChild?.scrollWidth).toBe(280)
})

it('opens something from a status line and from a chip', async () => {
  const heard = vi.fn()
  show(
    <>
      <StatusLineButton state="ready" word="Ready" open onClick={() => heard('line')} />
      <Chip onClick={() => heard('chip')}>main</Chip>
      <Chip>plain</Chip>
    </>,
  )
  await expect.element(page.getByRole('button', { name: 'Ready' })).toHaveAttribute('aria-expanded', 'true')
  await page.getByRole('button', { name: 'Ready' }).click()
  await page.getByRole('button', { name: 'main' }).click()
  // Three things are drawn but two are buttons: the chip without onClick isn't one.
  expect([heard.mock.calls.flat(), page.getByRole('button').elements().length]).toEqual([['line', 'chip'], 2])
})
