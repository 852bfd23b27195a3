/** The person's own terminals in one folder, and which tabs show. */
import { createStore } from 'zustand/vanilla'
import { type Clock, systemClock } from '#core/clock.ts'
import type { TerminalOpenResult, TerminalProfile, TerminalSummary } from '#core/records/terminals.ts'
import type { Off } from '#core/signal.ts'
import { personWaits, type StillWaits } from '#renderer/foundation/page/personWaits.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { change } from '#renderer/shell/stores/hook.ts'
import { focusedTab, noSplit, replaceTab, selectTab, splitWith, type TerminalSplit } from './split.ts'
import type { LocalTerminals } from './transport/local.ts'

export interface LocalTabsNeeds {
  api: LocalTerminals | undefined
  /** The window's. */
  folder: string | null
  /** Where the conversation works; null: in the window's folder. Undefined when that can't be said. */
  place(): Promise<string | null | undefined>
  fail(text: TextKey): void
  clock?: Clock
}

export interface LocalTabsState {
  /** Null until the host has listed them. */
  terminals: readonly TerminalSummary[] | null
  problem: Exclude<TerminalOpenResult['kind'], 'open' | 'limit'> | null
  split: TerminalSplit
  /** What shells call themselves, by the tab. */
  titles: Readonly<Record<string, string>>
  isOpening: boolean
  /** The person has had a shell here. None opens by itself any more. */
  hasBegun: boolean
  /** The tab that the person wants to type in, and whether they still wait for it. */
  wanted: { key: string; stillWaits: StillWaits } | null
}

export interface OpenOptions {
  focus?: boolean
  /** In the window's folder, wherever the conversation works. */
  root?: boolean
  command?: string
  beside?: string | null
  profile?: TerminalProfile | undefined
  /** An ended one, whose place it takes. */
  instead?: string
}

export type LocalTabs = ReturnType<typeof createLocalTabs>

const size = { cols: 80, rows: 24 }
/** A shell that says nothing hears a command all the same. */
const silentMs = 1500
const promptMs = 50

export const localKey = (id: string) => `local:${id}`

export function createLocalTabs({ api, folder, place, fail, clock = systemClock }: LocalTabsNeeds) {
  const store = createStore<LocalTabsState>(() => ({
    ...{ terminals: null, problem: null, split: noSplit, titles: {}, isOpening: false, hasBegun: false, wanted: null },
  }))
  const { getState: now, setState: set } = store
  /** Commands on their way to a new shell: what to do once it listens. */
  const waiting = new Map<string, () => void>()

  const want = (key: string) => set({ wanted: { key, stillWaits: personWaits() } })
  const changeTerminals = (next: (all: readonly TerminalSummary[]) => readonly TerminalSummary[]) =>
    set(({ terminals }) => ({ terminals: next(terminals ?? []) }))

  /** Types it once the shell has written its first words, so that it stands after the prompt. */
  function runWhenReady(id: string, command: string) {
    const run = () => void api?.write(id, `${command}\r`).catch(() => {})
    const cancel = clock.after(silentMs, () => {
      waiting.delete(id)
      run()
    })
    waiting.set(id, () => {
      waiting.delete(id)
      cancel()
      clock.after(promptMs, run)
    })
  }

  async function ask({ root, profile }: OpenOptions): Promise<TerminalOpenResult> {
    const where = root ? null : await place()
    return where === undefined ? { kind: 'target' } : api!.open(size, where, folder, profile)
  }

  async function open(options: OpenOptions = {}) {
    if (!api || now().isOpening) return
    const { focus = true, command, beside, profile, instead } = options
    const stillWaits = personWaits()
    set({ isOpening: true, hasBegun: true })
    const opened = await ask(options).catch(() => null)
    change(store, { isOpening: false })
    if (opened?.kind !== 'open') {
      if (opened === null) fail('actions.not_done')
      else if (opened.kind === 'limit') {
        fail('terminal.limit')
        // What is typed now is meant for a terminal.
        const shown = focusedTab(now().split)
        if (focus && shown) set({ wanted: { key: shown, stillWaits } })
      } else {
        set({ problem: opened.kind })
        if (opened.kind === 'target' && (focus || instead)) fail('terminal.target')
      }
      return
    }
    const { id, serial, place } = opened
    const [key, terminal] = [localKey(id), { id, serial, place, running: true, ...(profile && { profile }) }]
    if (command) runWhenReady(id, command)
    if (instead) void api.close(instead).catch(() => {})
    changeTerminals((all) => (instead ? all.map((one) => (one.id === instead ? terminal : one)) : [...all, terminal]))
    set(({ split }) => ({
      problem: null,
      split: instead
        ? replaceTab(split, localKey(instead), key)
        : beside
          ? splitWith({ ...split, primary: beside }, key)
          : selectTab(split, key),
      ...(focus && { wanted: { key, stillWaits } }),
    }))
  }

  async function close(id: string) {
    try {
      await api?.close(id)
    } catch {
      return false
    }
    const { [localKey(id)]: _, ...titles } = now().titles
    changeTerminals((all) => all.filter((one) => one.id !== id))
    set(({ split }) => ({ titles, split: replaceTab(split, localKey(id), null), hasBegun: true }))
    return true
  }

  return {
    store,
    open,
    close,
    want,

    /** Follows what the host has, until the answer is called. */
    start(): Off {
      if (!api) {
        set({ terminals: [] })
        return () => {}
      }
      let isOver = false
      const off = api.onEvent((event) => {
        if (event.kind !== 'exit') return
        changeTerminals((all) => all.map((one) => (one.id === event.id ? { ...one, running: false } : one)))
      })
      void api
        .list()
        .catch(() => [])
        .then((terminals) => {
          if (!isOver) set({ terminals })
        })
      return () => {
        isOver = true
        off()
      }
    },

    restart(id: string) {
      const old = now().terminals?.find((one) => one.id === id)
      return open({ instead: id, profile: old?.profile })
    },

    /** Its shell has written something. */
    heard: (id: string) => waiting.get(id)?.(),

    select(key: string) {
      set(({ split }) => ({ split: selectTab(split, key) }))
      want(key)
    },

    setSplit: (split: TerminalSplit) => set({ split }),

    setTitle(key: string, title: string) {
      const text = title
        .replace(/[\u0000-\u001f\u007f]/g, '')
        .trim()
        .slice(0, 80)
      const { [key]: _, ...others } = now().titles
      set({ titles: text ? { ...others, [key]: text } : others })
    },

    /** Null unless that tab is to have the focus. Whether it still may, the answer tells. */
    takeWanted(key: string): StillWaits | null {
      const { wanted } = now()
      if (wanted?.key !== key) return null
      set({ wanted: null })
      return wanted.stillWaits
    },
  }
}
