import type { Look } from '#core/drawn/messages.ts'
import type { Inside, OwnWindow } from '#desktop/chromium/inside.ts'
import type { Rectangle, ShellWindow } from '#desktop/shell.ts'
import { type Words, wordsFor } from '#desktop/words/words.ts'
import type { Layers } from './layer.ts'
import type { DrawnNeeds } from './needs.ts'

export interface DialogPlan<Answer> {
  document: string
  title(words: Words): string | undefined
  size: { width: number; height: number }
  /** The answer when the window goes without one: closed by the person, by the signal, or with its owner. */
  closed: Answer
  signal?: AbortSignal
  /** Talks with the document, which says 'ready' each time it has loaded. */
  talk(dialog: OwnDialog<Answer>): (said: unknown) => void
}

export interface OwnDialog<Answer> {
  readonly look: Look
  readonly words: Words
  send(message: unknown): void
  /** Gives the window this height, in the middle of where it belongs. */
  setHeight(height: number): void
  answer(answer: Answer): void
}

export type OwnDialogs = ReturnType<typeof createOwnDialogs>

/** What the page shows of the person's choices is worth this wait, no more: the page may be the one that hangs. */
const lookWait = 400

/** Systems add it to a window's height. */
const titleBar = 40

/** The ground of the documents, while they load. */
const grounds = { dark: '#141a25', light: '#ffffff' }

/** Dialogs in small windows of the shell's own. Each answers exactly once, whatever happens to it. */
export function createOwnDialogs(inside: Inside, needs: DrawnNeeds, layers: Layers) {
  function areaFor(on: ShellWindow | null): { owner: Rectangle; screen: Rectangle } {
    const all = needs.displays.all()
    const first = (all.find((display) => display.primary) ?? all[0])?.workArea ?? {
      x: 0,
      y: 0,
      width: 1280,
      height: 800,
    }
    if (!on || on.minimized) return { owner: first, screen: first }
    const { x, y, width, height } = on.normalBounds
    const screen = all.length ? needs.displays.nearest({ x: x + width / 2, y: y + height / 2 }).workArea : first
    return { owner: on.maximized ? screen : on.normalBounds, screen }
  }

  /** In the middle of its owner, and wholly on the screen. */
  function place(on: ShellWindow | null, size: { width: number; height: number }): Rectangle {
    const { owner, screen } = areaFor(on)
    const width = Math.min(size.width, screen.width)
    const height = Math.min(size.height, screen.height - titleBar)
    const within = (at: number, least: number, room: number) => Math.round(Math.max(least, Math.min(at, least + room)))
    return {
      x: within(owner.x + (owner.width - width) / 2, screen.x, screen.width - width),
      y: within(owner.y + (owner.height - height) / 2, screen.y, screen.height - titleBar - height),
      width,
      height,
    }
  }

  async function lookOf(asked: Promise<Partial<Look> | null> | undefined) {
    const waited = new Promise<null>((done) => void inside.clock.after(lookWait, () => done(null)))
    const page = (await Promise.race([asked ?? null, waited])) ?? {}
    const { locale, words } = wordsFor([...(page.locale ? [page.locale] : []), ...needs.languages()])
    const look: Look = { theme: page.theme ?? (needs.dark() ? 'dark' : 'light'), locale }
    return { look, words }
  }

  return async function ask<Answer>(on: ShellWindow | null, plan: DialogPlan<Answer>): Promise<Answer> {
    const { signal, closed } = plan
    if (signal?.aborted || on?.closed) return closed

    return new Promise<Answer>((done) => {
      let own: OwnWindow | null = null
      let open = true
      const offs: (() => void)[] = []
      const end = (answer: Answer, byPerson: boolean) => {
        if (!open) return
        open = false
        for (const off of offs) off()
        void own?.close().catch(() => {})
        if (byPerson && on && !on.closed) void on.focus().catch(() => {})
        done(answer)
      }
      const gone = () => end(closed, false)
      signal?.addEventListener('abort', gone, { once: true })
      offs.push(() => signal?.removeEventListener('abort', gone))
      if (on) offs.push(on.onClosed(gone))
      const veil = on && layers.veil(on, () => void own?.focus().catch(() => {}))
      if (veil) offs.push(veil.off)

      const start = async () => {
        const { look, words } = await lookOf(veil?.look)
        if (!open) return
        const bounds = place(on, plan.size)
        const opened = await inside.openOwn({
          document: plan.document,
          title: plan.title(words) ?? needs.name,
          bounds,
          background: grounds[look.theme],
          over: on,
        })
        if (!open) return void opened.close().catch(() => {})
        own = opened
        const hear = plan.talk({
          look,
          words,
          send: (message) => opened.send(message),
          setHeight(height) {
            const better = place(on, { width: bounds.width, height })
            if (better.height === bounds.height) return
            Object.assign(bounds, better)
            void opened.setBounds(better).catch(() => {})
          },
          answer: (answer) => end(answer, true),
        })
        offs.push(opened.onClosed(() => end(closed, true)))
        offs.push(opened.onMessage(hear))
      }
      start().catch((error: Error) => {
        inside.log(`A dialog could not be shown: ${error.message}`)
        gone()
      })
    })
  }
}
