/** The document of a message box. */
import type { MessageSays, ShownMessage } from '#core/drawn/messages.ts'
import { goRound, icon, make } from './dom.ts'
import { connect, wear } from './wire.ts'

/**
 * The listener is in place before 'ready' goes out, so a box sent in answer to it is heard. `show`
 * can be named above its body because function declarations are hoisted.
 */
const say = connect<ShownMessage, MessageSays>(show)

function show(box: ShownMessage) {
  wear(box.look)
  const answer = (button: number) => say({ kind: 'answer', button })
  const buttons = box.buttons.map((label, at) =>
    make(
      'button',
      {
        class: 'button',
        type: 'button',
        'data-variant': at === box.default ? 'primary' : 'glass',
        onclick: () => answer(at),
      },
      label,
    ),
  )
  // Both indexes may name the same button: with one label and default and cancel both 0, `others`
  // is empty, and the Sets in `arrange` keep that button from being listed twice.
  const standard = buttons[box.default]!
  const cancel = buttons[box.cancel]!
  const others = buttons.filter((button) => button !== standard && button !== cancel)

  const words = make(
    'div',
    { class: 'words scroll' },
    make('h1', { id: 'message', dir: 'auto' }, box.message),
    box.detail && make('p', { id: 'detail', dir: 'auto' }, box.detail),
  )
  const mark = make('span', { class: 'mark', role: 'img', 'aria-label': box.kindName }, icon(box.kind, 20))
  const row = make('footer', {})
  const main = make(
    'main',
    {
      class: 'message',
      role: 'alertdialog',
      'aria-labelledby': 'message',
      'aria-describedby': box.detail ? 'detail' : null,
      'data-kind': box.kind,
    },
    mark,
    words,
    row,
  )
  document.body.replaceChildren(main)

  /** The step forward stands at the end of the row; where they don't fit side by side, on top. */
  function arrange() {
    // Moving the buttons drops the focus, so its holder is noted first and gets it back below; if
    // it was no button of this box, the default button takes it.
    const focused = document.activeElement
    delete row.dataset.stacked
    row.replaceChildren(...new Set([...others, cancel, standard]))
    const gap = Number.parseFloat(getComputedStyle(row).columnGap)
    // Starting at -gap leaves one gap fewer than buttons: three of 100 px with a gap of 8 need -8
    // + 3 * 108 = 316. The stacked mark is gone by now, so a second run measures the plain row
    // again.
    if (buttons.reduce((sum, button) => sum + button.offsetWidth + gap, -gap) > row.clientWidth) {
      row.dataset.stacked = ''
      row.replaceChildren(...new Set([standard, ...others, cancel]))
    }
    const button = buttons.find((one) => one === focused) ?? standard
    button.focus()

    // The height that the whole text needs, with what the window itself adds.
    main.dataset.whole = ''
    // A box of 180.4 px in a window with outer height 240 and inner height 200 asks for 181 + 40 =
    // 221.
    const height = Math.ceil(main.getBoundingClientRect().height) + window.outerHeight - window.innerHeight
    delete main.dataset.whole
    // Text that is cut can be scrolled by keyboard too.
    words.tabIndex = words.scrollHeight > words.clientHeight + 1 ? 0 : -1
    say({ kind: 'height', height })
  }
  arrange()
  // Letters of the right face may take more lines.
  void document.fonts.ready.then(arrange)

  document.onkeydown = (event) => {
    if (event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return
    // This is -1 while no button has the focus, for instance when it is on the scrolled words.
    // Only then does Enter give the default answer here.
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement)
    if (event.key === 'Escape') answer(box.cancel)
    else if (event.key === 'Enter' && at < 0) answer(box.default)
    else if (event.key === 'ArrowLeft' || event.key === 'ArrowRight') {
      const all = [...row.children] as HTMLElement[]
      const next = all.indexOf(document.activeElement as HTMLElement) + (event.key === 'ArrowLeft' ? -1 : 1)
      // Steps follow the order on screen and wrap: left from the first of three is (-1 + 3) % 3 =
      // 2.
      all[(next + all.length) % all.length]!.focus()
    } else return goRound(event)
    event.preventDefault()
  }
}
