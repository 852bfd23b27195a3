import { afterEach, describe, expect, it, vi } from 'vitest'
import { resolvePopupBehavior } from './behaviors.ts'
import { suppressNextClick } from './drag.ts'
import { createDragArbiter } from './dragArbiter.ts'
import { createTextFolder, foldKey, highlightSegments, matchRanges } from './folding.ts'
import { canonicalLocale, elementLocale } from './locale.ts'
import { createShortcutRegistry } from './shortcuts.ts'
import { repeatWhileHeld, type SwipeDirection, startSwipe, swipeDirection, swipeOffset } from './swipe.ts'
import { placeOfTrigger, tabbableNear } from './triggerPlace.ts'
import { createTypeahead, textLabel } from './typeahead.ts'
import { offerUndo } from './undo.ts'

afterEach(() => {
  document.body.replaceChildren()
  vi.useRealTimers()
})
const el = (selector: string) => document.querySelector<HTMLElement>(selector)!

it('a component may give single values of a behaviour, false among them', () => {
  const submenu = resolvePopupBehavior('menu', { blur: 'never', keepTrigger: false })
  expect([submenu.blur, submenu.keepTrigger, submenu.tab]).toEqual(['never', false, 'close'])
})

describe('texts', () => {
  it.each([
    ['en', 'ÉÖñ', 'eon'],
    ['en', 'Łódź Ø', 'lodz o'],
    ['en', 'Привет Ё', 'привет е'],
    ['en', '漢字 İ 👩🏽', '漢字 i 👩🏽'],
    ['en', 'INDIGO', 'indigo'],
    ['tr', 'INDIGO', 'ındıgo'],
    ['de', 'STRAẞE', 'straße'],
  ])('in %s: %s is compared as %s', (locale, text, folded) => {
    const result = createTextFolder(locale).fold(text)
    expect(result).toBe(folded)
    expect(result.length).toBe(text.length)
  })

  it.each([
    ['Config file', 'cfg', 'fuzzy', '[C]on[f]i[g] file'],
    ['profile file', 'file', 'fuzzy', 'profile [file]'],
    ['profile', 'file', 'fuzzy', 'pro[file]'],
    ['profile file', 'file', 'contains', 'pro[file] file'],
    ['  Über uns', 'uber', 'startsWith', '  [Über] uns'],
    ['Über uns', 'uns', 'startsWith', 'Über uns'],
    ['abc', 'ax', 'fuzzy', 'abc'],
    ['abc', '  ', 'contains', 'abc'],
  ] as const)('%s, sought for "%s" (%s): %s', (text, query, mode, marked) => {
    const segments = highlightSegments(text, matchRanges(text, query, mode))
    expect(segments.map((segment) => (segment.match ? `[${segment.text}]` : segment.text)).join('')).toBe(marked)
  })

  it('languages come from the page, however they are written', () => {
    document.body.innerHTML = '<p lang="pt_BR.UTF-8"><b></b></p>'
    expect([elementLocale(el('b')), canonicalLocale('no such')]).toEqual(['pt-BR', undefined])
  })
})

describe('typing ahead', () => {
  it.each([
    ['b e', 'Alpha Beta Bravo', 0, [1, 1]],
    ['b b b', 'Alpha Beta Bravo', 0, [1, 2, 1]],
    ['a a', 'Apple Aardvark Ant', 0, [1, 1]],
    ['b … r', 'Alpha Beta Bravo', 0, [1, -1]],
    ['␣', 'Alpha', 0, [-1]],
    ['n e w ␣ y', 'New_folder New_York', -1, [0, 0, 0, 0, 1]],
    ['é', 'Alpha Emil', -1, [1]],
  ])('%s over %s from %i', (keys, labels, current, expected) => {
    vi.useFakeTimers()
    const match = createTypeahead()
    const list = labels.split(' ').map((label) => label.replace('_', ' '))
    const found: number[] = []
    for (const key of keys.split(' ')) {
      if (key === '…') vi.advanceTimersByTime(500)
      else {
        const at = match(key === '␣' ? ' ' : key, list, current)
        found.push(at)
        if (at >= 0) current = at
      }
    }
    expect(found).toEqual(expected)
  })

  it('reads what a person sees', () => {
    document.body.innerHTML =
      '<li>Open <b>file</b>\n <span aria-hidden="true">⌘O</span><i hidden>x</i></li><li aria-label="Named"><i hidden>x</i></li>'
    expect([...document.querySelectorAll('li')].map(textLabel)).toEqual(['Open file', 'Named'])
  })
})

describe('shortcuts', () => {
  const press = (target: EventTarget, init: KeyboardEventInit) => {
    const event = new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init })
    target.dispatchEvent(event)
    return event.defaultPrevented
  }

  it('run one at a time: the last registered that may', () => {
    const registry = createShortcutRegistry()
    const heard: string[] = []
    const add = (name: string, options = {}) => registry.register('?', () => heard.push(name), options)
    add('first')
    add('second')
    add('scoped', { scope: 'review' })
    add('off', { when: () => false })
    add('gone', { layer: document.createElement('p') })
    document.body.innerHTML = '<input><input type="checkbox">'
    const key = { key: '?', code: 'Slash', shiftKey: true }
    press(document.body, key)
    registry.setScope('review', true)
    press(document.body, key)
    expect(press(el('input'), key)).toBe(false)
    press(el('[type="checkbox"]'), key)
    press(document.body, { ...key, repeat: true })
    expect(heard).toEqual(['second', 'scoped', 'scoped'])
    expect(registry.list().length).toBe(3)
    registry.destroy()
    expect(press(document.body, key)).toBe(false)
  })
})

it('one key takes back what was written in the field, and then what was done last, but nothing before', () => {
  document.body.innerHTML = '<input><input>'
  const undone: string[] = []
  const press = () =>
    (document.activeElement ?? document.body).dispatchEvent(
      new KeyboardEvent('keydown', { key: 'z', code: 'KeyZ', ctrlKey: true, bubbles: true }),
    )
  offerUndo(() => undone.push('first'))
  const withdraw = offerUndo(() => undone.push('withdrawn'))
  offerUndo(() => undone.push('last'))
  withdraw()
  const [field, other] = [...document.querySelectorAll('input')] as [HTMLInputElement, HTMLInputElement]
  const write = (where: HTMLInputElement, text: string) => {
    where.focus()
    document.execCommand('insertText', false, text)
  }
  write(other, 'elsewhere')
  write(field, 'sent')
  field.value = ''
  write(field, 'here')
  press()
  expect([field.value, undone]).toEqual(['', []])
  // What is left on the browser's list has gone from the field already, or stands in another one.
  press()
  press()
  expect([undone, other.value, document.activeElement]).toEqual([['last'], 'elsewhere', field])
})

describe('gestures', () => {
  const pointer = (type: string, x: number, init: PointerEventInit = {}) => {
    const event = new PointerEvent(type, {
      bubbles: true,
      cancelable: true,
      isPrimary: true,
      pointerId: 7,
      clientX: x,
      clientY: 5,
      buttons: 1,
      ...init,
    })
    el('p').dispatchEvent(event)
    return event
  }
  const click = () => {
    const event = new PointerEvent('click', { bubbles: true, cancelable: true, pointerId: 7 })
    el('p').dispatchEvent(event)
    return !event.defaultPrevented
  }
  const start = () => {
    document.body.innerHTML = '<p>x</p>'
  }
  const task = () => new Promise((done) => setTimeout(done))
  const frame = () => new Promise(requestAnimationFrame)

  it.each([
    ['2 px', [2], true],
    ['5 px', [5], false],
    ['5 px and back', [5, 0], false],
  ])('after a drag of %s the click counts: %s', (_, moves, clicks) => {
    start()
    const ended = vi.fn()
    const arbiter = createDragArbiter()
    const down = pointer('pointerdown', 0)
    expect(arbiter.accepts(down)).toBe(true)
    arbiter.start(el('p'), down, { onEnd: (_event, cancelled) => ended(cancelled) })
    for (const x of moves) pointer('pointermove', x)
    pointer('pointerup', moves.at(-1)!)
    expect([click(), click(), ended.mock.calls.flat()]).toEqual([clicks, true, [false]])
  })

  it('reports once a frame, and what is left at the end', async () => {
    start()
    const moves: number[] = []
    createDragArbiter().start(el('p'), pointer('pointerdown', 0), { onMove: ({ movementX }) => moves.push(movementX) })
    pointer('pointermove', 4)
    pointer('pointermove', 9)
    await frame()
    pointer('pointermove', 10)
    pointer('pointerup', 10)
    expect(moves).toEqual([9, 1])
    await task()
  })

  it('ends with Escape, with the owner, and when the release was outside the window', async () => {
    start()
    const ends: string[] = []
    let destroy = () => {}
    const arbiter = createDragArbiter((run) => (destroy = run))
    const begin = (name: string) => {
      const down = pointer('pointerdown', 0)
      expect(arbiter.accepts(down)).toBe(true)
      const onEnd = (_: unknown, cancelled: boolean) => ends.push(`${name} ${cancelled}`)
      arbiter.start(el('p'), down, { cancelOnEscape: true, onEnd })
      pointer('pointermove', 9)
    }
    begin('escape')
    document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
    await task()
    pointer('pointerup', 9)
    expect(click()).toBe(false)
    begin('outside')
    pointer('pointermove', 9, { buttons: 0, pointerType: 'mouse' })
    begin('stale')
    begin('owner')
    destroy()
    expect(ends).toEqual(['escape true', 'outside false', 'stale true', 'owner true'])
  })

  it('a second finger starts nothing', () => {
    start()
    const arbiter = createDragArbiter()
    expect(arbiter.accepts(pointer('pointerdown', 0, { isPrimary: false, pointerType: 'touch' }))).toBe(false)
    expect(arbiter.accepts(pointer('pointerdown', 0, { button: 2 }))).toBe(false)
  })

  it('a suppressed click ends with the next press', () => {
    start()
    suppressNextClick(document, true, 7)
    pointer('pointerdown', 0)
    expect(click()).toBe(true)
  })

  it.each<[SwipeDirection[], number, number, number, SwipeDirection | null]>([
    [['right'], 50, 0, 0, 'right'],
    [['right'], -50, 0, 0, null],
    [['right'], 12, 0, 0.5, 'right'],
    [['right'], 12, 0, 0.1, null],
    [['up', 'down'], 0, -41, 0, 'up'],
  ])('of %s: %i, %i at %d px/ms is %s', (directions, x, y, velocityX, direction) => {
    expect(swipeDirection({ x, y, velocityX, velocityY: 0, directions })).toBe(direction)
  })

  it('a swipe the wrong way is held back', () => {
    expect(swipeOffset(50, 9, 'x', ['right'])).toEqual({ x: 50, y: 0 })
    expect(swipeOffset(-50, 9, 'x', ['right']).x).toBeCloseTo(-10.4, 1)
  })

  it.each([
    [
      'sideways',
      [
        [9, 0],
        [60, 0],
      ],
      ['start x', 'end right'],
      false,
    ],
    [
      'down, where nothing lies',
      [
        [0, 9],
        [60, 0],
      ],
      [],
      true,
    ],
    ['hardly at all', [[5, 0]], [], true],
  ])('a finger that goes %s', async (_, moves, expected, clicks) => {
    start()
    const told: string[] = []
    const arbiter = createDragArbiter()
    const down = pointer('pointerdown', 0, { pointerType: 'touch' })
    startSwipe(arbiter, el('p'), down, ['right'], {
      onStart: (axis) => told.push(`start ${axis}`),
      onEnd: (direction) => told.push(`end ${direction}`),
    })
    for (const [x, y] of moves) pointer('pointermove', x!, { clientY: 5 + y!, pointerType: 'touch' })
    pointer('pointerup', moves.at(-1)![0]!, { pointerType: 'touch' })
    expect([told, click()]).toEqual([expected, clicks])
  })

  it('holding repeats after a while, for as long as the step says', () => {
    vi.useFakeTimers()
    const at: number[] = []
    const begin = Date.now()
    const cancel = repeatWhileHeld(() => at.push(Date.now() - begin) < 5)
    vi.advanceTimersByTime(520)
    expect(at).toEqual([0, 400, 460, 520])
    vi.advanceTimersByTime(1000)
    expect(at.length).toBe(5)
    cancel()
  })
})

describe('where a trigger was', () => {
  const rows =
    '<ul><li id="a"><button id="a1">a</button></li><li id="b"><button id="b1">b</button><button id="b2">b</button></li><li id="c"><button id="c1">c</button></li></ul>'
  it.each([
    ['the next of the same row, disabled', () => (el('#b1') as HTMLButtonElement).setAttribute('disabled', ''), 'b2'],
    ['the next row, its own removed', () => el('#b').remove(), 'c1'],
    [
      'the row before, the rest removed',
      () => document.querySelectorAll('#b, #c').forEach((row) => void row.remove()),
      'a1',
    ],
    ['behind the list, with the list removed', () => el('ul').remove(), 'z'],
  ])('the focus goes to %s', (_, change, target) => {
    document.body.innerHTML = `<button id="y">y</button>${rows}<button id="z">z</button><div id="popup"><button>x</button></div>`
    const place = placeOfTrigger(el('#b1'))
    change()
    expect(tabbableNear(place, el('#popup'))?.id).toBe(target)
  })
})

it('folding forgets the blanks around a label', () => expect(foldKey(' Äpfel ')).toBe('apfel'))
