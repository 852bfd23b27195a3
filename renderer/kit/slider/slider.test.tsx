/*
 * Tests the sliders, the meter and the progress bar in a real browser, through what a user or a
 * page can notice: input values, form data, accessible names and calls to callbacks. `show`
 * renders at once into a root that is made anew for each test, and helpers such as `values` then
 * read the whole document, which is why it is emptied after each test. `reports` records callbacks
 * as short strings, and `drag` sends pointer events to Track, whose fixed size lets places in
 * pixels be worked out as values.
 */
import '#core/look/index.css'
import { type ReactNode, StrictMode, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { Field, FieldLabel } from '#renderer/kit/field/Field.tsx'
import { Meter, ProgressBar, type ProgressBarProps } from './Meter.tsx'
import {
  LabelledSlider,
  Slider,
  SliderControl,
  SliderIndicator,
  type SliderProps,
  SliderThumb,
  SliderTrack,
  SliderValue,
} from './Slider.tsx'

let root: Root
/**
 * A second call in the same test updates what is mounted if the component stays the same, so state
 * such as a slider's value lives on. `flushSync` lets the next line read the DOM without waiting.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
})

/**
 * Ends in a task after the next frame's callbacks, so work that was put off to that frame is done
 * by then.
 */
const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
const get = <El extends HTMLElement>(selector: string) => document.querySelector<El>(selector)!
const inputs = () => [...document.querySelectorAll<HTMLInputElement>('[role="slider"]')]
const values = () =>
  inputs()
    .map(({ value }) => value)
    .join(' ')
const submitted = () => [...new FormData(get<HTMLFormElement>('form'))].map((entry) => entry.join('=')).join(' ')

/** 200 px long, so that a value of 100 is two pixels for each. */
const Track = ({ thumbs = 1, ...props }: SliderProps & { thumbs?: number }) => (
  <Slider {...props} style={{ width: 200, height: 200, padding: 0 }}>
    <SliderControl style={{ width: 200, height: 200 }}>
      <SliderTrack style={{ width: 200, height: 200 }}>
        <SliderIndicator />
        {Array.from({ length: thumbs }, (_, index) => (
          <SliderThumb
            key={String(index)}
            index={index}
            aria-label={`Thumb ${index}`}
            style={{ width: 10, height: 10 }}
          />
        ))}
      </SliderTrack>
    </SliderControl>
    <SliderValue>{({ text }: { text: string }) => text}</SliderValue>
  </Slider>
)

/** Holds the value, as pages do, and takes none above 60. */
function Held({ onValueChange, ...props }: SliderProps) {
  const [value, setValue] = useState(10)
  const change: SliderProps['onValueChange'] = (next, details) => {
    onValueChange?.(next, details)
    setValue(next as number)
  }
  // Goes off in the same render that shows a value above 60, so the page itself ends a drag from
  // which it has just accepted a value.
  return <Track {...props} value={value} onValueChange={change} disabled={value > 60} />
}

/** Tells what a slider reports: ">" for a change, "!" for the end of a gesture. */
function reports() {
  // A list of values is written with commas: thumbs at 20 and 65 give `! 20,65 track-press`.
  const heard: string[] = []
  const props: SliderProps = {
    onValueChange: (value, { reason }) => heard.push(`> ${value} ${reason}`),
    onValueCommit: (value, { reason }) => heard.push(`! ${value} ${reason}`),
  }
  return { heard, props }
}

/**
 * `down` is 100 where it's left out, which is the middle of the 200 px high track.
 */
type Place = [along: number, down?: number]

/** Takes the pointer along these places, in px from the corner of the track. */
async function drag(first: Place, ...places: Place[]) {
  const track = get('[data-slot="slider-track"]')
  const { left, top } = track.getBoundingClientRect()
  const send = (type: string, [x, y = 100]: Place) => {
    const at = { clientX: left + x, clientY: top + y }
    // The press goes to whatever lies on top at that point, so the place decides whether a thumb
    // or the track is hit. Moves and the release go to the document, so that a place beyond the
    // track, such as 400, works too.
    const target = type === 'pointerdown' ? document.elementFromPoint(at.clientX, at.clientY)! : document
    const more = { pointerId: 1, isPrimary: true, pointerType: 'mouse', buttons: type === 'pointerup' ? 0 : 1 }
    target.dispatchEvent(new PointerEvent(type, { ...at, ...more, bubbles: true, cancelable: true }))
  }
  send('pointerdown', first)
  for (const place of places) {
    send('pointermove', place)
    await frame()
  }
  send('pointerup', places.at(-1) ?? first)
  await frame()
}

describe('the keys of a slider', () => {
  // Shift with an arrow takes the large step: 50 goes to 40. With a `largeStep` of 20, two pages
  // up and one down lead from 0 to 20. Right-to-left text turns the left and right arrows but not
  // up and down. With steps of 10 and a `max` of 99, End stops at 90, the last step in range.
  it.each<[string, SliderProps & { dir?: string }, string]>([
    ['{ArrowUp}{ArrowRight}{ArrowRight}', { defaultValue: 50 }, '53'],
    ['{ArrowRight}', { defaultValue: 50, dir: 'rtl' }, '49'],
    ['{ArrowUp}', { defaultValue: 50, dir: 'rtl' }, '51'],
    ['{Shift>}{ArrowLeft}{/Shift}', { defaultValue: 50 }, '40'],
    ['{PageUp}{PageUp}{PageDown}', { defaultValue: 0, largeStep: 20 }, '20'],
    ['{End}', { max: 99, step: 10 }, '90'],
    ['{End}{Home}', {}, '0'],
    ['{ArrowUp}', { defaultValue: 50, disabled: true }, '50'],
    ['{ArrowUp}', { defaultValue: 50, readOnly: true }, '50'],
  ])('%s with %o lead to %s', async (keys, props, expected) => {
    show(<Track {...props} />)
    inputs()[0]!.focus()
    await userEvent.keyboard(keys)
    expect(values()).toBe(expected)
  })

  it('report each change, and once what came of them', async () => {
    const { heard, props } = reports()
    show(<Track {...props} defaultValue={50} />)
    inputs()[0]!.focus()
    // Three repeats of a held key give three changes but one commit, at 53. In the next line the
    // first press commits 54; then, with ArrowDown held, the value goes to 53 and back to 54, and
    // as it ends where it began, nothing is committed. That makes 3 + 1 + 2 = 6 changes.
    await userEvent.keyboard('{ArrowUp>3/}')
    await userEvent.keyboard('{ArrowUp}{ArrowDown>}{ArrowUp}{/ArrowDown}')
    expect(heard.filter((each) => each.startsWith('!'))).toEqual(['! 53 step-key', '! 54 step-key'])
    expect(heard.filter((each) => each.startsWith('>'))).toHaveLength(6)
  })
})

describe('the pointer', () => {
  // A press at 120 px means 60. The thumb at 50 has its middle at 100 px, so when it is taken at
  // 103 and moved by 20 px, it goes to 60 and keeps the 1.5 units between. In right-to-left text
  // and upright, 180 px is 20 px from the start, which gives 10. Of thumbs at 20 and 80, a press
  // at 65 moves the upper one, 15 away and not 45. Two thumbs at 50 wait for the direction of the
  // first move.
  it.each<[string, SliderProps & { thumbs?: number; dir?: string }, Place[], string, string]>([
    ['presses the track', { defaultValue: 10 }, [[120]], '60', '! 60 track-press'],
    ['drags from the track', { defaultValue: 10 }, [[120], [140], [160]], '80', '! 80 drag'],
    ['takes the thumb beside its middle', { defaultValue: 50 }, [[103], [123]], '60', '! 60 drag'],
    ['comes back', { defaultValue: 50 }, [[100], [140], [100]], '50', ''],
    ['goes beyond the end', { max: 99, step: 10 }, [[20], [400]], '90', '! 90 drag'],
    ['in right-to-left text', { dir: 'rtl' }, [[180]], '10', '! 10 track-press'],
    ['stands upright', { orientation: 'vertical' }, [[100, 180]], '10', '! 10 track-press'],
    ['moves the nearer thumb', { defaultValue: [20, 80], thumbs: 2 }, [[130]], '20 65', '! 20,65 track-press'],
    ['stops at the neighbour', { defaultValue: [20, 80], thumbs: 2 }, [[40], [190]], '80 80', '! 80,80 drag'],
    ['takes the upper of two', { defaultValue: [50, 50], thumbs: 2 }, [[100], [120]], '50 60', '! 50,60 drag'],
    ['takes the lower of two', { defaultValue: [50, 50], thumbs: 2 }, [[100], [80]], '40 50', '! 40,50 drag'],
    ['is refused', { defaultValue: 10, readOnly: true }, [[120]], '10', ''],
  ])('%s', async (_, props, places, expected, commit) => {
    const { heard, props: reporting } = reports()
    show(<Track {...reporting} {...props} />)
    await drag(places[0]!, ...places.slice(1))
    expect(values()).toBe(expected)
    expect(heard.filter((each) => each.startsWith('!')).join()).toBe(commit)
    expect(get('[data-slot="slider"]').hasAttribute('data-dragging')).toBe(false)
  })

  it('lets go when the slider is disabled, and tells what was reached, also to a page that holds the value', async () => {
    const { heard, props } = reports()
    show(<Held {...props} />)
    // The press gives 60, which still leaves the slider on. 140 px gives 70: the page takes it and
    // disables the slider, so the move to 180 px, which would mean 90, is ignored and 70 is what
    // gets committed.
    await drag([120], [140], [180])
    expect(heard.at(-1)).toBe('! 70 drag')
    expect(values()).toBe('70')
  })
})

describe('a slider', () => {
  it('can be moved by a screen reader', async () => {
    const { heard, props } = reports()
    show(<Track {...props} defaultValue={12} step={5} />)
    const [input] = inputs()
    // `stepUp` changes an input from script without an event, so the test sends the `input` event
    // itself.
    input!.stepUp()
    input!.dispatchEvent(new Event('input', { bubbles: true }))
    expect(heard).toEqual(['> 15 accessibility-adjust', '! 15 accessibility-adjust'])
    await expect.element(page.getByRole('slider')).toHaveAttribute('aria-valuetext', '15')
  })

  it('goes with its form, and keeps to its range', async () => {
    const slider = (max: number) => (
      <form>
        <Track name="size" defaultValue={[150, 20]} max={max} thumbs={2} />
      </form>
    )
    show(slider(100))
    // The values given, 150 and 20, are put in order and cut to the range. The form gets both as
    // one entry.
    expect([values(), submitted(), get('output').textContent]).toEqual(['20 100', 'size=20/100', '20 – 100'])
    // Each thumb's input is bounded by its neighbour, so End takes the lower thumb to 100, where
    // the upper one stands.
    expect(inputs().map(({ min, max }) => `${min}-${max}`)).toEqual(['0-100', '20-100'])
    inputs()[0]!.focus()
    await userEvent.keyboard('{End}')
    expect(submitted()).toBe('size=100/100')
    get<HTMLFormElement>('form').reset()
    await expect.poll(submitted).toBe('size=20/100')
    // The same slider with a smaller `max`: its uncontrolled 100 is cut to 50, and 20 stays.
    show(slider(50))
    await expect.poll(submitted).toBe('size=20/50')
  })

  it('is named by its field: its one thumb, or the whole', async () => {
    // The key mounts a new slider for another number of thumbs, so `defaultValue` counts again.
    const field = (thumbs: number) => (
      <Field>
        <FieldLabel>Size</FieldLabel>
        <Slider key={thumbs} defaultValue={thumbs > 1 ? [1, 2] : 1}>
          <SliderThumb />
          {thumbs > 1 && <SliderThumb index={1} aria-label="To" />}
        </Slider>
      </Field>
    )
    show(field(1))
    await expect.element(page.getByRole('slider', { name: 'Size' })).toBeInTheDocument()
    await page.getByText('Size').click()
    expect(document.activeElement).toBe(inputs()[0])
    show(field(2))
    await expect.element(page.getByRole('group', { name: 'Size' })).toBeInTheDocument()
    await expect.element(page.getByRole('slider', { name: 'To' })).toBeInTheDocument()
  })

  it('with a label is one line', async () => {
    const heard = vi.fn()
    show(<LabelledSlider label="Font size" defaultValue={50} onValueChange={heard} onValueCommitted={heard} />)
    const size = page.getByRole('slider', { name: 'Font size' })
    ;(size.element() as HTMLElement).focus()
    await userEvent.keyboard('{ArrowUp}')
    // One mock hears both callbacks, so the key shows up twice: the change and the commit, each
    // with the value as its sole argument.
    expect(heard.mock.calls).toEqual([[51], [51]])
  })
})

describe('how far it has gone', () => {
  const widthOfFill = () => {
    const [fill, track] = ['indicator', 'track'].map((part) => get(`[data-slot$="-${part}"]`).getBoundingClientRect())
    return Math.round((fill!.width / track!.width) * 100)
  }

  it('is drawn and said by a meter', async () => {
    show(<Meter label="Context" value={50} />)
    const context = page.getByRole('meter', { name: 'Context' })
    await expect.element(context).toHaveAttribute('aria-valuetext', '50%')
    expect([widthOfFill(), get('[data-slot="meter-value"]').textContent]).toEqual([50, '50%'])
    show(<Meter label="Seats" value={150} valueText="All taken" />)
    await expect.element(page.getByRole('meter', { name: 'Seats' })).toHaveAttribute('aria-valuetext', 'All taken')
    await expect.element(page.getByRole('meter')).toHaveAttribute('aria-valuenow', '100')
  })

  it('is told by a progress bar at each quarter, and when it is held up', () => {
    const spoken = () => get('[aria-live]').textContent
    const heard: (string | null)[] = []
    const at = (value: number, props: Partial<ProgressBarProps> = {}) => {
      show(<ProgressBar label="Upload" value={value} valueText={`${value}%`} {...props} />)
      if (spoken() !== (heard.at(-1) ?? '')) heard.push(spoken())
    }
    // In tens, the quarters 25, 50, 75 and 100 are first reached or passed at 30, 50, 80 and 100.
    // Afterwards a fall to 0 leaves the last text standing, being held up is told at 10 although
    // no quarter is reached, and 15 adds nothing.
    for (let value = 0; value <= 100; value += 10) at(value)
    expect(heard).toEqual(['30%', '50%', '80%', '100%'])
    at(0)
    at(10, { blocked: true })
    at(15)
    expect(heard.slice(4)).toEqual(['10%'])
  })

  it.each([Meter, ProgressBar])('is drawn empty where the value is no number', (Bar) => {
    show(<Bar label="Used" value={Number.NaN} />)
    expect(widthOfFill()).toBe(0)
  })

  it.each(['ltr', 'rtl'])('keeps to its track while it is unknown, in %s text', (dir) => {
    show(
      <div dir={dir}>
        <ProgressBar label="Connecting" />
      </div>,
    )
    const [along] = get('[data-slot$="-indicator"]').getAnimations()
    // Sets the animation to the middle of one run, so the result doesn't hang on timing; there the
    // fill must lie inside the track at both ends.
    along!.currentTime = Number(along!.effect!.getTiming().duration) / 2
    const [fill, track] = ['indicator', 'track'].map((part) => get(`[data-slot$="-${part}"]`).getBoundingClientRect())
    expect([fill!.left > track!.left, fill!.right < track!.right]).toEqual([true, true])
  })

  it('may be unknown', () => {
    show(<ProgressBar label="Connecting" />)
    const names = [...get('[role="progressbar"]').attributes].map(({ name }) => name)
    expect(names).toContain('data-indeterminate')
    for (const name of ['aria-valuenow', 'aria-valuetext', 'style']) expect(names).not.toContain(name)
    show(<ProgressBar label="Connecting" value={3} max={3} />)
    expect(get('[role="progressbar"]').hasAttribute('data-complete')).toBe(true)
  })
})
