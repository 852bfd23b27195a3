/*
 * Shows one terminal with what surrounds it: a context menu, a find bar, a button that quotes the
 * selection, a hint on links and a footer once the shell is over. The emulator and its transport
 * come from useScreen some time after mounting, so both are null at first and the calls on them
 * are optional. What can be done is worked out again on each render from the selection and from
 * whether the shell has ended. The same functions serve the menu, the keys and the controls that
 * are registered with the pane.
 */
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ContextMenu } from '#renderer/kit/menu/Menu.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { fenceText } from '#renderer/shell/pieces/quotes.ts'
import type { TerminalTransport } from '#renderer/panes/terminal/transport/transport.ts'
import { EndShellDialog } from './EndShellDialog.tsx'
import { FindBar } from './FindBar.tsx'
import { type ScreenDeeds, ScreenMenu } from './ScreenMenu.tsx'
import styles from './screen.module.css'
import { type Screen, useScreen } from './useScreen.ts'

/** What the bar of the pane does with the terminal that has the person's attention. */
export interface ScreenControls {
  focus(): void
  find(): void
  clear(): void
}

export interface TerminalScreenProps {
  id: string
  name: string
  connect(): TerminalTransport
  /** Nobody is there any more, though the shell didn't say so. */
  isStopped?: boolean
  notice?: ReactNode
  onTitle(title: string): void
  /**
   * Where this or onClose is left out, neither the menu nor the footer offers that deed.
   */
  onRestart?: () => void
  onClose?: () => void
  /** Null when the screen goes. */
  register(controls: ScreenControls | null): void
}

export function TerminalScreen(props: TerminalScreenProps): ReactNode {
  const { id, name, connect, isStopped = false, notice, onTitle, onRestart, onClose } = props
  const toasts = useToastManager()
  // The number counts requests to find. Asking while the bar is open still changes a prop of
  // FindBar: from open with 1 to open with 2.
  const [find, setFind] = useState({ isOpen: false, asked: 0 })
  const [isEnding, setEnding] = useState(false)
  const openFind = () => setFind(({ asked }) => ({ isOpen: true, asked: asked + 1 }))
  const screen = useScreen({ id, label: translate('terminal.shell', { name }), connect, onTitle, onFind: openFind })
  const { emulator, transport, selection } = screen
  // Either is enough: the transport can report the end, or the owner can know of it when no such
  // report came.
  const isOver = isStopped || screen.ended !== null
  const focus = () => emulator?.term.focus()
  const fail = () => toasts.toaster.error(translate('actions.not_done'))

  function clear() {
    // A program that has the whole screen would go on as if it were still there.
    if (emulator?.term.buffer.active.type === 'normal') {
      emulator.term.clear()
      transport?.clear?.()
    }
    focus()
  }
  // As effect events, this and controls stay out of the dependencies below. Otherwise callbacks
  // made anew on each render would register again and again.
  const register = useEffectEvent(props.register)
  const controls = useEffectEvent((): ScreenControls => ({ focus, clear, find: openFind }))
  // A shell that ended before anything was drawn counts as ready too. If only isDrawn counted, its
  // controls would never be registered.
  const isReady = emulator !== null && (screen.isDrawn || isOver)
  useEffect(() => {
    if (!isReady) return
    register(controls())
    return () => register(null)
  }, [isReady])

  // Keeps the count, so the next opening gets a higher number. The search selects what it finds,
  // and that selection goes with the bar.
  function closeFind() {
    setFind(({ asked }) => ({ isOpen: false, asked }))
    emulator?.term.clearSelection()
    focus()
  }
  // Focus goes to the composer here, not back to the terminal. Clearing the selection empties the
  // state in useScreen, which takes away the button and the quote item.
  function send() {
    activeComposer()?.insert(fenceText(selection))
    activeComposer()?.focus()
    emulator?.term.clearSelection()
  }
  async function end() {
    setEnding(false)
    // A rejected end, an answer of false and a transport that isn't there yet all end in the same
    // error message.
    if (!(await transport?.end().catch(() => false))) fail()
  }
  function copy() {
    if (copyText(selection)) toasts.toaster.success(translate('action.copied'))
    else fail()
  }

  const canSend = selection.trim() !== '' && activeComposer() !== null
  // The end of the shell swaps the deeds: paste, interrupt and end become null, while restart and
  // close take what the owner passed. The others stay, so old output can still be searched, copied
  // and cleared.
  const deeds: ScreenDeeds = {
    copy: selection ? copy : null,
    quote: canSend ? send : null,
    paste: isOver ? null : (text) => emulator?.term.paste(text),
    find: openFind,
    selectAll: () => emulator?.term.selectAll(),
    clear,
    // Unlike clear, this also acts while a program has the alternate buffer.
    reset() {
      emulator?.term.reset()
      transport?.clear?.()
      focus()
    },
    interrupt: isOver ? null : () => transport?.input('\u0003'),
    end: isOver ? null : () => requestAnimationFrame(() => setEnding(true)),
    restart: isOver ? onRestart : null,
    close: isOver ? onClose : null,
  }

  // The footer falls back to a general text when the transport gave none, or when only isStopped
  // says that it is over. The send button cancels mousedown so that pressing it doesn't move the
  // focus.
  return (
    <div className={styles.frame} data-terminal-screen="">
      {screen.isTrimmed && <p className={styles.note}>{translate('terminal.trimmed')}</p>}
      {notice && (
        <div role="status" className={styles.note}>
          {notice}
        </div>
      )}
      <ContextMenu menu={<ScreenMenu deeds={deeds} />}>
        <div className={styles.screen} data-over={isOver ? '' : undefined}>
          <div ref={screen.host} className={styles.host} />
          {find.isOpen && emulator && <FindBar search={emulator.search} asked={find.asked} onClose={closeFind} />}
          {canSend && !find.isOpen && (
            <Button className={styles.send} onMouseDown={(event) => event.preventDefault()} onClick={send}>
              {translate('terminal.send_to_composer')}
            </Button>
          )}
          <LinkHint screen={screen} />
        </div>
      </ContextMenu>
      {isOver && (
        <footer className={styles.end}>
          <p role="status">{screen.ended?.text ?? translate('terminal.ended')}</p>
          <div>
            {onClose && (
              <Button variant="ghost" onClick={onClose}>
                {translate('terminal.close')}
              </Button>
            )}
            {onRestart && <Button onClick={onRestart}>{translate('terminal.restart')}</Button>}
          </div>
        </footer>
      )}
      <EndShellDialog open={isEnding} onOpenChange={setEnding} onConfirm={() => void end()} />
    </div>
  )
}

/**
 * Turns the pointer's place in the window into one within the host, and draws nothing before the
 * host is mounted.
 */
function LinkHint({ screen: { hint, host } }: { screen: Screen }) {
  const area = host.current?.getBoundingClientRect()
  if (!hint || !area) return null
  const { address } = hint
  // The lower bound wins: in an area 140 wide the most is -10, and the result is still 8.
  const between = (value: number, most: number) => Math.max(8, Math.min(value, most))
  // With the area at 100 and 600 wide, a pointer at 660 gives 570, which is held to 450. With an
  // address the hint starts at 8 wherever the pointer is.
  const left = address ? 8 : between(hint.x - area.left + 10, area.width - 150)
  const top = between(hint.y - area.top - 28, area.height - 28)
  return (
    <span className={`glass ${styles.hint}`} style={{ left, top }}>
      {address && <b className="cut">{address}</b>}
      {translate('terminal.link_hint', { shortcut: isMac ? '⌘' : 'Ctrl' })}
    </span>
  )
}
