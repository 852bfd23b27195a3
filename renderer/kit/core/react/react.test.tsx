/*
 * Tests components built on a small picker primitive, by rendering trees in a browser page and
 * reading the DOM. The primitive and its helpers write to lists of the module: lifecycle steps and
 * item bindings to log, what Reader sees to seen, the rows drawn to drawn. A test renders through
 * show or flushSync, so the commit is done when the call returns, and waits with settle where the
 * kit puts work off. The hooks give each test a fresh React root and empty log and seen; drawn is
 * emptied by the test that uses it.
 */
import { Activity, createRef, memo, type ReactNode, StrictMode, useState } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { onStart } from '#renderer/kit/core/parts/lifecycle.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import type { ChangeDetails } from '#renderer/kit/core/types.ts'
import { ControllerRoot, publishControllerHandle } from './controllers.ts'
import { createParts } from './createParts.ts'
import { attrsToProps, mergeProps, mergeRefs } from './elementProps.ts'
import { PrimitiveProvider, useOptionalRootHandle, withOuterHandle } from './handle.ts'
import { PortalContainerContext, renderInPortal, usePortalContainer } from './portal.ts'
import { partAttributes, renderPart } from './renderPart.ts'
import { usePrimitive } from './usePrimitive.ts'

interface Options {
  value?: string
  defaultValue?: string
  controller?: object
  outer?(): string
  onValueChange?(value: string, details: ChangeDetails): void
}

/**
 * Holds 'start', 'stop' and 'destroy' of the instance, and '+b' or '-b' when the item with key b
 * is bound or let go. Tests compare it in order, so a new entry anywhere in the primitive can
 * break them.
 */
const log: string[] = []

const picker = definePrimitive({
  name: 'picker',
  options: { value: 'value', defaultValue: 'value', onValueChange: 'callback', controller: 'value', outer: 'value' },
  // A controlled value wins over the default: { value: 'b', defaultValue: 'c' } starts at 'b', and
  // no options at all start at 'a'.
  state: (options: Options) => ({
    value: options.value ?? options.defaultValue ?? 'a',
    outer: options.outer?.() ?? '',
  }),
  // Keys without an option are left out, not set to undefined. With only a defaultValue this gives
  // {}, so new options don't undo what the user has picked.
  sync: ({ value, outer }) => ({ ...(value !== undefined && { value }), ...(outer && { outer: outer() }) }),
  api(ctx) {
    const set = createControlledSetter(ctx)
    // The returned function is the counterpart of the start. Hiding and showing again gives start,
    // stop, start on one instance, while destroy comes once at its end.
    onStart(() => {
      log.push('start')
      return () => log.push('stop')
    })
    ctx.onDestroy(() => log.push('destroy'))
    return { ctx, pick: (value: string, event?: Event) => set('value', value, { reason: 'press', event }) }
  },
  // The title's id and the group's aria-labelledby are built from the same id, so they match
  // without the page doing anything; a page that gives the title an id of its own must change
  // both.
  slots: (slot) => ({
    root: slot({ attrs: (state) => ({ 'data-value': state.value, 'data-outer': state.outer || null }) }),
    title: slot({ attrs: (_, { id }) => ({ id: `${id}-title` }) }),
    group: slot({ props: { name: 'string', id: 'id' }, attrs: (_, { id }) => ({ 'aria-labelledby': `${id}-title` }) }),
    item: slot({
      role: 'option',
      props: { value: 'string', group: { kind: 'string', from: 'group.name', required: true } },
      // A pick changes `all` for every item but `picked` for just two. A part that reads `picked`
      // alone must therefore not draw again for the rest, which is what the test with the hundred
      // rows counts.
      state: (state, { key }) => ({ picked: state.value === key, all: state.value }),
      attrs: (state, { key, props }) => ({
        'aria-selected': String(state.value === key),
        'aria-label': `kit ${key}`,
        class: 'kit',
        style: 'color: red',
        'data-group': props.group,
      }),
      bind(_, { key }) {
        log.push(`+${key}`)
        return () => log.push(`-${key}`)
      },
      press: ({ api, key }, event) => api.pick(key, event),
    }),
    only: slot({ present: (state) => state.value === 'b' }),
  }),
})

const Picker = createParts(picker, { root: 'section', title: 'h2', group: 'div', item: 'button', only: 'p' })

// Components of the tests ------------------------------------------------------------------------------------------------

const seen: string[] = []

/**
 * Puts side by side what the handle shows and what the instance holds. They differ while a render
 * uses options that the instance doesn't have yet, as in 'b before a'.
 */
function Reader() {
  const handle = useOptionalRootHandle(picker)!
  seen.push(`${handle.state.value} before ${handle.instance.get().value}`)
  return null
}

/**
 * The function reads the outer handle, and withOuterHandle marks it as belonging there. That lets
 * the inner picker's preview run within the outer one's view.
 */
function Inner() {
  const outer = useOptionalRootHandle(picker)!
  const handle = usePrimitive(picker, { outer: withOuterHandle(outer, () => outer.state.value) })
  return <i data-inner={handle.state.outer} />
}

/**
 * Has no root element: Only is the one part, and it is there only for the value 'b'. Its click
 * picks 'c', which leaves nothing of this picker on the page.
 */
function Rootless(options: Options) {
  const handle = usePrimitive(picker, options)
  return (
    <PrimitiveProvider handle={handle}>
      <Picker.Only onClick={() => handle.api.pick('c')}>Only b</Picker.Only>
      <Reader />
    </PrimitiveProvider>
  )
}

const drawn: string[] = []

/**
 * The memo keeps a new render of List from reaching the rows, as their value stays the same.
 * Whatever lands in drawn after a click then comes from the parts' own checks. The render function
 * reads `picked` and not `all`.
 */
const Row = memo(({ value }: { value: string }) => (
  <Picker.Item
    value={value}
    render={(props, { picked }) => {
      drawn.push(value)
      return <button {...props}>{String(picked)}</button>
    }}
  />
))

const rows = Array.from({ length: 100 }, (_, at) => `i${at}`)

/**
 * When controlled, the pick goes through the page's state and comes back as an option; otherwise
 * the instance keeps it. The setter gets the change details as a second argument, which React
 * ignores.
 */
function List({ controlled }: { controlled: boolean }) {
  const [value, setValue] = useState('i1')
  return (
    <Picker.Root {...(controlled ? { value, onValueChange: setValue } : { defaultValue: 'i1' })}>
      <Picker.Group name="g">
        {rows.map((value) => (
          <Row key={value} value={value} />
        ))}
      </Picker.Group>
    </Picker.Root>
  )
}

/**
 * The button's attributes are worked out here, above the provider, so they come from the handle
 * itself and not from the context.
 */
function Own() {
  const handle = usePrimitive(picker, {})
  return (
    <PrimitiveProvider handle={handle}>
      <button type="button" {...partAttributes(handle, 'item', { value: 'b' }, { className: 'own' })} />
      {renderPart(handle, 'root', {}, {}, 'output')}
    </PrimitiveProvider>
  )
}

function Published({ controller }: { controller: object }) {
  const handle = usePrimitive(picker, { controller })
  publishControllerHandle(controller, handle)
  return <PrimitiveProvider handle={handle}>{renderPart(handle, 'root', {}, {}, 'output')}</PrimitiveProvider>
}

/**
 * A manual popover doesn't open or close by itself, so its state in the test changes only through
 * showPopover and the kit. The input gives it something to focus.
 */
const Popup = () =>
  renderInPortal(
    <div popover="manual" className="popup">
      <input />
    </div>,
    usePortalContainer(),
  )

let root: Root
/**
 * Strict mode renders components twice and mounts them twice in development, so tests that count
 * draws or bindings call root.render directly.
 */
const show = (node: ReactNode) => flushSync(() => root.render(<StrictMode>{node}</StrictMode>))
/**
 * The cast hides that nothing may be found: tests compare the result with null to show that a part
 * is gone.
 */
const el = (selector: string) => document.querySelector<HTMLElement>(selector)!
/**
 * A timer's task comes after the microtasks already queued, so the late look at all parts and the
 * hiding of portals are done by then.
 */
const settle = () => new Promise((done) => setTimeout(done))

beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('main')))
  log.length = 0
  seen.length = 0
})
// Unmounting comes first and gets time to finish, so that late stops and hides run while the page
// still stands. Emptying the body also removes containers that a test has added beside the root's.
afterEach(async () => {
  flushSync(() => root.unmount())
  await settle()
  document.body.replaceChildren()
})

describe('a component', () => {
  // Strict mode's extra unmount must leave no trace: one start, and no stop until the component is
  // really gone.
  it('keeps one instance through the double mounting of strict mode, and ends it with the page', async () => {
    show(<Picker.Root />)
    await settle()
    expect(log).toEqual(['start'])
    show(null)
    await settle()
    expect(log).toEqual(['start', 'stop', 'destroy'])
  })

  it('lives until its element has left the page', async () => {
    // Only the interval is faked, as settle needs a real setTimeout.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
    show(<Picker.Root />)
    const section = el('section')
    show(null)
    // React has taken the section out and the test puts it back before the instance can find it
    // gone. It stops, but is destroyed only once the element has left and the interval has come
    // round again.
    document.body.append(section)
    await settle()
    vi.advanceTimersByTime(1000)
    expect(log).toEqual(['start', 'stop'])
    section.remove()
    vi.advanceTimersByTime(1000)
    expect(log).toEqual(['start', 'stop', 'destroy'])
    vi.useRealTimers()
  })

  // A hidden Activity keeps its DOM, so the section is still on the page and the instance
  // survives: no destroy in the log, and the value is the picked 'b', not the default 'a'. The
  // lines of the item's binding are filtered out.
  it('goes on where it was when React has hidden it for a while', async () => {
    const hidden = (mode: 'visible' | 'hidden') => (
      <Activity mode={mode}>
        <Picker.Root defaultValue="a">
          <Picker.Group name="g">
            <Picker.Item value="b" />
          </Picker.Group>
        </Picker.Root>
      </Activity>
    )
    show(hidden('visible'))
    el('button').click()
    show(hidden('hidden'))
    await settle()
    show(hidden('visible'))
    expect(el('section').dataset.value).toBe('b')
    expect(log.filter((line) => !/^[+-]/.test(line))).toEqual(['start', 'stop', 'start'])
  })

  it('hidden without a trace gets a new instance, which goes on with the old state', async () => {
    const view = (mode: 'visible' | 'hidden') => (
      <Activity mode={mode}>
        <Rootless defaultValue="b" />
      </Activity>
    )
    show(view('visible'))
    // Picks 'c', which takes the paragraph away. With no element left, hiding destroys the
    // instance.
    flushSync(() => el('p').click())
    expect(el('p')).toBe(null)
    show(view('hidden'))
    await settle()
    expect(log.at(-1)).toBe('destroy')
    show(view('visible'))
    await settle()
    // Both halves say 'c': the new instance itself holds the old state, and isn't merely shown
    // with it. Starting afresh from the default would give 'b'.
    expect([seen.at(-1), log.at(-1)]).toEqual(['c before c', 'start'])
  })

  it('shows in the same render what its new options will give', () => {
    for (const value of ['a', 'b']) {
      show(
        <Picker.Root value={value}>
          <Reader />
        </Picker.Root>,
      )
    }
    // The set drops the repeats of strict mode. In the second round the instance still holds 'a'
    // while the handle already shows 'b'.
    expect([...new Set(seen)]).toEqual(['a before a', 'b before a'])
  })

  it('sees through its options what another component is about to show', () => {
    for (const value of ['a', 'b']) {
      show(
        <Picker.Root value={value}>
          <Inner />
        </Picker.Root>,
      )
      expect(el('i').dataset.inner).toBe(value)
    }
  })

  // The page hears of 'b' once but goes on passing 'a', so the section must still say 'a'.
  it('controlled by a page that keeps its value stays as it is', async () => {
    const heard = vi.fn()
    show(
      <Picker.Root value="a" onValueChange={heard}>
        <Picker.Group name="g">
          <Picker.Item value="b" />
        </Picker.Group>
      </Picker.Root>,
    )
    await userEvent.click(el('button'))
    expect([heard.mock.calls[0]![0], heard.mock.calls.length, el('section').dataset.value]).toEqual(['b', 1, 'a'])
  })
})

describe('parts', () => {
  it.each([false, true])('render again only when something of theirs changed (controlled: %s)', (controlled) => {
    drawn.length = 0
    flushSync(() => root.render(<List controlled={controlled} />))
    expect(drawn.length).toBe(100)
    drawn.length = 0
    // The sixth button is i5, as the rows count from i0. The choice moves there from i1, so these
    // two draw again and the other 98 don't.
    flushSync(() => el('button:nth-of-type(6)').click())
    expect(drawn.sort()).toEqual(['i1', 'i5'])
    expect(el('[aria-selected="true"]').textContent).toBe('true')
  })

  it('keep their elements and bindings while the page renders again', async () => {
    const refs = vi.fn()
    const view = (label: string) => (
      <Picker.Root>
        <Picker.Group name="g">
          <Picker.Item value="b" ref={(element) => refs(element?.localName)}>
            {label}
          </Picker.Item>
        </Picker.Group>
      </Picker.Root>
    )
    flushSync(() => root.render(view('one')))
    flushSync(() => root.render(view('two')))
    await settle()
    // None of the lifecycle words contains a b, so the filter leaves the item's binding. It was
    // bound once, although both the label and the ref function were new in the second render.
    expect(log.filter((line) => line.includes('b'))).toEqual(['+b'])
    const merged = mergeRefs(createRef(), refs)
    // The same pair of refs must give the same function, since React detaches and attaches again a
    // ref whose function has changed.
    expect(mergeRefs(merged, refs)).toBe(mergeRefs(merged, refs))
  })

  it('come and go with the state', async () => {
    show(
      <Picker.Root>
        <Picker.Only>Only b</Picker.Only>
        <Picker.Group name="g">
          <Picker.Item value="b" />
        </Picker.Group>
      </Picker.Root>,
    )
    expect(el('p')).toBe(null)
    flushSync(() => el('button').click())
    expect(el('p').textContent).toBe('Only b')
  })

  it('join what page and kit say', async () => {
    const pressed: string[] = []
    show(
      <Picker.Root>
        <Picker.Group name="g">
          <Picker.Item
            value="b"
            className="mine"
            style={{ color: 'blue', top: 1 }}
            role="link"
            aria-label="Mine"
            onClick={(event) => {
              pressed.push(event.type)
              event.preventDefault()
            }}
          />
          <Picker.Item
            value="c"
            className={({ all }) => `is-${all}`}
            render={<a href="#x" title="Own" />}
            onClick={() => pressed.push('c')}
          >
            {({ picked }: { picked: boolean }) => (picked ? 'yes' : 'no')}
          </Picker.Item>
        </Picker.Group>
      </Picker.Root>,
    )
    // Being found as an option named Mine already shows two rules: the kit's role wins over the
    // page's link, while the page's label wins over 'kit b'. Classes add up, and the kit's red
    // wins over the page's blue.
    const first = page.getByRole('option', { name: 'Mine' })
    await expect.element(first).toHaveClass('mine', 'kit')
    await expect.element(first).toHaveStyle({ color: 'rgb(255, 0, 0)' })
    await first.click()
    // The page's handler prevented the event, so the kit's press didn't run. The second item's
    // handler doesn't, and 'c' gets picked.
    expect(el('section').dataset.value).toBe('a')
    const second = page.getByRole('option', { name: 'kit c' })
    await second.click()
    await expect.element(second).toHaveTextContent('yes')
    expect([el('a').className, el('a').title, pressed.join()]).toEqual(['is-c kit', 'Own', 'click,c'])
  })

  // The group stands before the title and so renders before it; settle gives it time to take up an
  // id that came later. The new keys make each title a new part, and the last one, without an id
  // from the page, must bring the generated id back.
  it('refer to the id that the page gives, wherever it gives it', async () => {
    const view = (title: ReactNode) => (
      <Picker.Root>
        <Picker.Group name="g">x</Picker.Group>
        {title}
      </Picker.Root>
    )
    const label = () => el('[data-slot="picker-group"]').getAttribute('aria-labelledby')
    show(view(<Picker.Title id="own">Title</Picker.Title>))
    await settle()
    expect([el('h2').id, label()]).toEqual(['own', 'own'])
    show(view(<Picker.Title key="2" render={<h3 id="other">Title</h3>} />))
    await settle()
    expect(label()).toBe('other')
    show(view(<Picker.Title key="3">Title</Picker.Title>))
    await settle()
    expect(label()).toBe(el('h2').id)
    expect(label()).toMatch(/^ui-sdk-.*-title$/)
  })

  it('take what they need from the part around them, also when that changes', async () => {
    const view = (name: string) => (
      <Picker.Root>
        <Picker.Group name={name}>
          <Picker.Item value="b" />
        </Picker.Group>
      </Picker.Root>
    )
    show(view('one'))
    show(view('two'))
    // The item's own props are the same in both renders; only the name of the group around it has
    // changed.
    expect(el('button').dataset.group).toBe('two')
  })

  it('say what is missing around them', () => {
    const quiet = vi.spyOn(console, 'error').mockImplementation(() => {})
    // A separate root on a detached element takes the error, so the test's main root stays usable.
    // flushSync makes sure that the message is set before it is returned.
    const failure = (node: ReactNode) => {
      let message = ''
      const own = createRoot(document.createElement('div'), { onUncaughtError: (error) => (message = String(error)) })
      flushSync(() => own.render(node))
      return message
    }
    expect(failure(<Picker.Title />)).toContain('The picker title part must be used inside its root.')
    expect(
      failure(
        <Picker.Root>
          <Picker.Item value="b" />
        </Picker.Root>,
      ),
    ).toContain('<PickerItem> must be used inside <PickerGroup>.')
    quiet.mockRestore()
  })

  it('can be given to an element of the page', async () => {
    show(<Own />)
    flushSync(() => el('button').click())
    expect([el('button').className, el('output').dataset.value]).toEqual(['own kit', 'b'])
  })

  it('away from their root find it through the controller', async () => {
    const controller = {}
    // The picker is published after the place that looks for it, so the parts must appear within
    // the same show, and the fallback must return once it is gone. Only stays away because the
    // value is 'a'.
    const view = (published: boolean) => (
      <>
        <ControllerRoot primitive={picker} controller={controller} fallback={() => <i>alone</i>}>
          <Picker.Only>found</Picker.Only>
          <Picker.Title>Title</Picker.Title>
        </ControllerRoot>
        {published && <Published controller={controller} />}
      </>
    )
    show(view(false))
    expect(el('i').textContent).toBe('alone')
    show(view(true))
    expect([el('i'), el('h2').textContent]).toEqual([null, 'Title'])
    show(view(false))
    expect(el('i').textContent).toBe('alone')
  })
})

describe('props', () => {
  it('become what React calls them', () => {
    expect(
      attrsToProps({
        class: 'a',
        for: 'b',
        tabindex: '0',
        hidden: '',
        inert: '',
        title: null,
        style: 'background-color: red; --x: 1px',
      }),
    ).toEqual({
      className: 'a',
      htmlFor: 'b',
      tabIndex: '0',
      hidden: true,
      inert: true,
      style: { backgroundColor: 'red', '--x': '1px' },
    })
  })

  // push returns the new length. The first click makes it 1, nothing is prevented, and the kit
  // adds its entry. The second makes it 3, so the event is prevented and the kit's handler is
  // skipped. Without cancelable, preventDefault would do nothing.
  it('add up: the later handler first, the earlier unless it prevents', () => {
    const heard: string[] = []
    const { onClick } = mergeProps(
      { onClick: () => heard.push('kit') },
      { onClick: (event: Event) => heard.push('page') > 1 && event.preventDefault() },
    )
    onClick(new Event('click', { cancelable: true }))
    onClick(new Event('click', { cancelable: true }))
    expect(heard).toEqual(['page', 'kit', 'page'])
  })
})

describe('what is rendered elsewhere', () => {
  const view = (container: Element, mode: 'visible' | 'hidden') => (
    <PortalContainerContext value={container}>
      <Activity mode={mode}>
        <Popup />
      </Activity>
    </PortalContainerContext>
  )

  // The popup lies in the aside, outside the hidden Activity's place in the DOM. It must also
  // leave the top layer and give up the focus, and the wait is needed because the portal hides its
  // elements in a microtask.
  it('is hidden with the part of the page that it belongs to, and comes back', async () => {
    const container = document.body.appendChild(document.createElement('aside'))
    show(view(container, 'visible'))
    const popup = container.querySelector<HTMLElement>('.popup')!
    popup.showPopover()
    popup.querySelector('input')!.focus()
    show(view(container, 'hidden'))
    await settle()
    expect([popup.matches(':popover-open'), popup.style.display, document.activeElement]).toEqual([
      false,
      'none',
      document.body,
    ])
    show(view(container, 'visible'))
    await settle()
    expect(popup.style.display).toBe('')
  })
})

/**
 * Ignores the ref that the portal passes to it, so the portal learns of the paragraph only by
 * looking at what was added to the container. When closed, the portal stays mounted with nothing
 * in it.
 */
const Tip = ({ open }: { open: boolean }) => open && <p>Tip</p>

describe('a container that popups share', () => {
  it('keeps showing the popup beneath one that closed and was taken away', async () => {
    const overlays = document.body.appendChild(document.createElement('div'))
    const showWith = (tip: 'open' | 'closed' | 'gone') =>
      show(
        <>
          {renderInPortal(<article>Dialog</article>, overlays)}
          {tip !== 'gone' && renderInPortal(<Tip open={tip === 'open'} />, overlays)}
        </>,
      )
    showWith('open')
    showWith('closed')
    // Taking the tip's portal away hides what that portal counts as its own. The dialog shares the
    // container but was there before the tip, so it mustn't be among these.
    showWith('gone')
    await settle()
    expect(el('article').checkVisibility()).toBe(true)
  })
})
