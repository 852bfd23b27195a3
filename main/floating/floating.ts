/**
 * The Vuzez on the desktop: a small window above all others, from which a person asks it something in the middle of other
 * work. It has no conversations of its own. The main window that was used last tells it what to show, and carries out
 * what the person does there.
 *
 *   panel.ts     the window and where it stands      followed.ts  the main window behind it
 *   shortcut.ts  the keys that open it from anywhere channels.ts  who may call what
 */
import { join } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import { normalizeAccelerator } from '#core/keys/accelerators.ts'
import type { FloatingPrefs, FloatingSnapshot, FloatingWindowState } from '#core/records/floating.ts'
import { z } from '#core/schema.ts'
import type { MenuItem, Shell, ShellWindow } from '#desktop/shell.ts'
import { writePrivateFile } from '#main/files/files.ts'
import { readRecord } from '#main/prefs/prefFile.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'
import { createFloatingChannels } from './channels.ts'
import { createFollowed } from './followed.ts'
import { createPanel } from './panel.ts'
import { defaultFloatingAccelerator, swapGlobalShortcut } from './shortcut.ts'

export interface FloatingNeeds {
  shell: Pick<Shell, 'app' | 'bridge' | 'displays' | 'shortcuts' | 'windows'>
  clock: Clock
  uuid(): string
  userData: string
  system: NodeJS.Platform
  /** The address of the document that every window shows. */
  appEntryUrl: string
  isAppUrl(url: string): boolean
  windowContexts: WindowContexts
  texts: Pick<HostTexts, 'hostTranslate'>
  services: { noteProblem(kind: string, detail: string): void; logError(context: string, error: unknown): void }
}

export type Floating = ReturnType<typeof createFloating>

/** Each field stands for itself: one that is damaged doesn't spoil the others. */
const Saved = z.object({
  /** It is there whenever a main window is. */
  shown: z.boolean().catch(false),
  x: z.int().nullable().catch(null),
  y: z.int().nullable().catch(null),
  /** Null: the usual one. */
  accelerator: z.string().transform(normalizeAccelerator).nullable().catch(null),
})

export function createFloating(needs: FloatingNeeds) {
  const { shell, windowContexts, system } = needs
  const { hostTranslate } = needs.texts
  const { noteProblem, logError } = needs.services
  const path = join(needs.userData, 'floating.json')
  const fallback = defaultFloatingAccelerator(system)
  let saved = readRecord(path, Saved) ?? { shown: false, x: null, y: null, accelerator: null }
  /** The shortcut, while the system gives it to us. */
  let held: string | null = null
  /** Whether this system has such shortcuts, as far as we know. */
  let everywhere = true
  let swapping: Promise<unknown> = Promise.resolve()
  /** It was opened for one question, and goes when that is sent. */
  let onlyForAsking = false
  /** Its page listens. */
  let ready = false
  /** It begins with the question as soon as its page listens. */
  let asks = false
  /** Gives it what the person has typed meanwhile. */
  let giveTyped: (() => void) | null = null
  /** What the person calls the Vuzez, as the pages last said. */
  let name: string | null = null
  let changed = () => {}

  const panel = createPanel({
    ...needs,
    savedPlace: () => (saved.x === null || saved.y === null ? null : { x: saved.x, y: saved.y }),
    savePlace: save,
    changed() {
      if (!panel.isOpen) {
        onlyForAsking = asks = false
        handOver()
      }
      if (!panel.window) ready = false
      broadcast()
    },
    dismissed: () => save({ shown: false }),
    logError,
  })
  const followed = createFollowed({ ...needs, show: showSnapshot, logError })

  function save(change: Partial<typeof saved>) {
    saved = { ...saved, ...change }
    try {
      writePrivateFile(path, `${JSON.stringify(saved)}\n`)
    } catch {
      // It holds for this run.
    }
  }

  function showSnapshot(snapshot: FloatingSnapshot) {
    if (panel.isOpen) panel.window?.page.push('vl:floating-snapshot', snapshot)
    if (snapshot.name === name) return
    name = snapshot.name
    changed()
  }

  /** It is there whenever a main window is. */
  const isPinned = () => saved.shown

  const vuzezName = () => name ?? hostTranslate('vuzez.default_name')

  const floatingState = (): FloatingWindowState => ({ open: panel.isOpen, pinned: isPinned(), shortcut: held })

  const floatingPrefs = (): FloatingPrefs => ({
    shown: isPinned(),
    accelerator: saved.accelerator ?? fallback,
    fallback,
    held: held !== null,
    everywhere,
  })

  function broadcast() {
    const state = floatingState()
    for (const { window } of liveContexts(windowContexts)) window.page.push('vl:floating-changed', state)
    changed()
  }

  const tell = (mode: 'ask' | 'back' | 'away') => panel.window?.page.push('vl:floating-mode', mode)

  function show(focus: boolean) {
    const comesBack = ready && !panel.isOpen
    panel.show(focus)
    if (!comesBack) return
    tell('back')
    const snapshot = followed.snapshot()
    if (snapshot) showSnapshot(snapshot)
  }

  function putAway() {
    tell('away')
    panel.close()
  }

  /** Shows it from now on, or puts it away. */
  function pin(shown: boolean) {
    save({ shown })
    onlyForAsking = false
    if (shown) show(false)
    else putAway()
  }

  /** Lets the person ask something at once. Without a main window there is nobody to ask. */
  function ask() {
    if (liveContexts(windowContexts).length === 0) return
    if (!panel.isOpen) onlyForAsking = !saved.shown
    if (!panel.window?.focused) giveTyped ??= shell.shortcuts.keepTyped()
    show(true)
    asks = true
    if (ready) beginAsking()
  }

  function beginAsking() {
    if (asks) tell('ask')
    asks = false
    handOver()
  }

  function handOver() {
    giveTyped?.()
    giveTyped = null
  }

  /** One after the other: the system answers later. */
  function swap(requested: () => string) {
    const outcome = swapping.then(async () => {
      const done = await swapGlobalShortcut(held, requested(), {
        register: (keys) => shell.shortcuts.register(keys, ask),
        unregister: shell.shortcuts.unregister,
      })
      if (done.ok) {
        held = done.held ? done.accelerator : null
        everywhere = done.held
      }
      return done
    })
    swapping = outcome.catch(() => {})
    return outcome
  }

  async function setShortcut(requested: string | null) {
    const outcome = await swap(() => requested ?? fallback)
    if (!outcome.ok) return { prefs: floatingPrefs(), problem: outcome.problem }
    save({ accelerator: outcome.accelerator === fallback ? null : outcome.accelerator })
    broadcast()
    return { prefs: floatingPrefs(), problem: null }
  }

  async function holdShortcut() {
    const { accelerator } = floatingPrefs()
    const outcome = await swap(() => floatingPrefs().accelerator)
    if (outcome.ok) return broadcast()
    const problem = `${accelerator} is held by another app; Ask Vuzez stays in the menu without it.`
    noteProblem('floating shortcut', problem)
  }

  function watchMainWindow(context: WindowContext) {
    const { window } = context
    if (window.focused) followed.follow(context)
    window.onFocus((focused) => {
      if (focused) followed.follow(context)
    })
    // Not before the person sees what they came for.
    window.onPainted(() => {
      if (isPinned() && !panel.isOpen) show(false)
    })
    window.onClosed(() => {
      followed.leave(context)
      if (liveContexts(windowContexts).length === 0) panel.end()
    })
  }

  function bindChannels() {
    const { answer, hear, mainWindow, floatingPage } = createFloatingChannels({ ...needs, panel })
    answer('vl:floating-state', mainWindow, null, floatingState)
    answer('vl:floating-set', mainWindow, null, (window, shown) => {
      followed.follow(window)
      pin(shown)
      return floatingState()
    })
    answer('vl:floating-ask', mainWindow, null, (window) => {
      followed.follow(window)
      ask()
      return floatingState()
    })
    hear('vl:floating-publish', mainWindow, followed.publish)
    hear('vl:floating-reply', mainWindow, followed.receiveReply)

    answer('vl:floating-command', floatingPage, { ok: false }, (_, command) => followed.runFloatingCommand(command))
    answer('vl:floating-hide', floatingPage, null, () => {
      pin(false)
      return null
    })
    hear('vl:floating-ready', floatingPage, () => {
      ready = true
      const snapshot = followed.snapshot()
      if (snapshot) showSnapshot(snapshot)
      beginAsking()
    })
    hear('vl:floating-move', floatingPage, (_, step) => panel.move(step))
    hear('vl:floating-size', floatingPage, (_, height) => panel.resize(height))
    hear('vl:floating-collapse', floatingPage, () => {
      if (onlyForAsking) putAway()
      else panel.returnFocus()
    })
  }

  return {
    /** Before any main window opens. `hook` is called whenever `floatingMenuItems` may be others. */
    initFloatingWindow(hook: () => void) {
      changed = hook
      bindChannels()
      shell.windows.onOpened((window) => {
        const context = windowContexts.get(window.page.id)
        if (context) watchMainWindow(context)
      })
      shell.app.onWillQuit(shell.shortcuts.unregisterAll)
      holdShortcut().catch((error) => logError('floating shortcut', error))
      hook()
    },
    isFloatingWindow: panel.isFloatingWindow,
    followedMainWindow: (): ShellWindow | null => followed.followed()?.window ?? null,
    vuzezName,
    floatingMenuItems(): MenuItem[] {
      return [
        {
          id: 'vuzez.floating',
          label: hostTranslate(saved.shown ? 'floating.hide' : 'floating.show'),
          run: () => pin(!saved.shown),
        },
        {
          id: 'vuzez.ask',
          label: hostTranslate('floating.ask', { name: vuzezName() }),
          accelerator: held ?? undefined,
          run: ask,
        },
      ]
    },
    handlers: {
      'vl:floating-prefs-get': floatingPrefs,
      'vl:floating-prefs-shown'(_, shown) {
        pin(shown)
        return floatingPrefs()
      },
      'vl:floating-prefs-shortcut': (_, accelerator) => setShortcut(accelerator),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
