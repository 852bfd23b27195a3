/** One terminal while it is shown: an emulator, and the shell behind it. */
import type { Terminal } from '@xterm/xterm'
import { WebLinksAddon } from '@xterm/addon-web-links'
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { isPlatformModifier, TerminalLinkProvider } from '#renderer/content/links/terminalLinks.ts'
import { openLinkOrLocal } from '#renderer/content/links/openLink.ts'
import { useFileLinkOpener } from '#renderer/content/links/useOpeners.ts'
import { useScreenReader } from '#renderer/foundation/kept/appearance.ts'
import { useHost, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TerminalTransport } from '#renderer/panes/terminal/transport/transport.ts'
import { createEmulator, type Emulator } from './emulator.ts'
import { routeTerminalKey } from './keys.ts'
import { copyAloud } from '#renderer/shell/pieces/useCopied.ts'
import { showView, type View, viewOf } from './view.ts'

export interface ScreenNeeds {
  /** Of the terminal, the same whenever it is shown. */
  id: string
  label: string
  connect(): TerminalTransport
  onTitle(title: string): void
  onFind(): void
}

export interface Screen {
  host: RefObject<HTMLDivElement | null>
  emulator: Emulator | null
  transport: TerminalTransport | null
  /** What was there before is drawn. Until then nothing that is typed would arrive. */
  isDrawn: boolean
  /** Null while it runs. */
  ended: { text: string | null } | null
  isTrimmed: boolean
  selection: string
  /** Where the pointer is over a link, and where that leads if its text can say anything. */
  hint: { x: number; y: number; address?: string } | null
}

const nothing = {
  emulator: null,
  transport: null,
  isDrawn: false,
  ended: null,
  isTrimmed: false,
  selection: '',
  hint: null,
}

/** What the person looked at in terminals that they don't see now. */
const views = new Map<string, View>()

export function useScreen({ id, label, ...needs }: ScreenNeeds): Screen {
  const host = useRef<HTMLDivElement>(null)
  const [state, setState] = useState<Omit<Screen, 'host'>>(nothing)
  const change = (patch: Partial<typeof state>) => setState((before) => ({ ...before, ...patch }))
  const addLinks = useLinks((hint) => change({ hint }))
  const { connect, onTitle, onFind } = needs
  const name = useEffectEvent(() => label)
  const begin = useEffectEvent((emulator: Emulator) => {
    const { term } = emulator
    const transport = connect()
    let isOver = false
    addLinks(term)
    term.onTitleChange(onTitle)
    term.onData(transport.input)
    term.onResize(transport.resize)
    term.onSelectionChange(() => change({ selection: term.getSelection() }))
    term.attachCustomKeyEventHandler((event) => !(isOver && event.key === 'Tab') && passesKey(event, term, onFind))
    const drawn = (shown?: () => void) => () => {
      shown?.()
      setState((before) => (before.isDrawn ? before : { ...before, isDrawn: true }))
    }
    const close = transport.open(
      {
        write: (output, shown) => term.write(output, drawn(shown)),
        replay(output, { cols, rows }, shown) {
          const view = viewOf(term) ?? views.get(id)
          views.delete(id)
          term.resize(cols, rows)
          // In the place of all that it shows by now.
          term.write('\x1bc')
          term.write(output, () => {
            drawn(shown)()
            if (view) showView(term, view)
            emulator.adjust()
          })
        },
        gone(text) {
          // From here on that key leads to what can be done now.
          isOver = true
          change({ ended: { text } })
        },
        trimmed: () => change({ isTrimmed: true }),
      },
      { cols: term.cols, rows: term.rows },
    )
    change({ emulator, transport })
    return () => {
      const view = viewOf(term)
      if (view) views.set(id, view)
      close()
    }
  })

  useEffect(() => {
    let end = () => {}
    let isOver = false
    void createEmulator(host.current!, name()).then((emulator) => {
      if (isOver) return emulator.dispose()
      const close = begin(emulator)
      end = () => {
        close()
        emulator.dispose()
      }
    })
    return () => {
      isOver = true
      end()
      setState(nothing)
    }
  }, [])

  const field = state.emulator?.term.textarea
  const isRead = useScreenReader()
  useEffect(() => {
    if (!field) return
    field.ariaLabel = label
    const setting = translate('settings.row.screen_reader')
    const remarks = [translate('terminal.leave_key'), isRead ? '' : translate('terminal.unread', { setting })]
    field.ariaDescription = remarks.filter(Boolean).join(' ')
  }, [field, label, isRead])
  return { host, ...state }
}

/** False keeps a key from the emulator. */
function passesKey(event: KeyboardEvent, term: Terminal, find: () => void): boolean {
  if (event.type !== 'keydown') return true
  const route = routeTerminalKey(event, isMac, term.hasSelection())
  if (route === 'shell') return true
  if (route !== 'window') event.preventDefault()
  if (route === 'find') find()
  if (route === 'copy') {
    copyAloud(term.getSelection())
    // Pressed again, that key interrupts.
    if (!isMac) term.clearSelection()
  }
  return false
}

/** Addresses and places in files, which open with Ctrl or Command held. */
function useLinks(showHint: (at: Screen['hint']) => void) {
  const { openFile, workspace } = useFileLinkOpener()
  const api = useHost(({ api }) => api)
  const openPane = useOpenPane()
  const latest = useRef({ openFile, workspace })
  useEffect(() => {
    latest.current = { openFile, workspace }
  })
  const hover = ({ clientX: x, clientY: y }: MouseEvent) => showHint({ x, y })
  const leave = () => showHint(null)

  return (term: Terminal) => {
    const open = (event: MouseEvent, url: string) => {
      if (isPlatformModifier(event)) openLinkOrLocal(url, { api, openPane })
    }
    term.loadAddon(new WebLinksAddon(open, { hover, leave }))
    // By itself the emulator would ask in a box of the browser, and open a window.
    term.options.linkHandler = {
      activate: open,
      hover: ({ clientX: x, clientY: y }, address) => showHint({ x, y, address }),
      leave,
    }
    const folder = () => (latest.current.openFile ? latest.current.workspace : null)
    const openRef = ({ path, line }: { path: string; line: number }) => latest.current.openFile?.(path, line)
    term.registerLinkProvider(TerminalLinkProvider(term, folder, openRef, { onHover: hover, onLeave: leave }))
  }
}
