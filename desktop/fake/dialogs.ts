/*
 * Plays the dialogs of the system. Each question goes through ask, which lists it in asked and
 * leaves its promise open until the first of these: a planned answer, one given by answer(), the
 * abort of its signal, or the closing of its window. The answer, a text or null, is turned by read
 * into what the host expects. Answers handed to plan form one queue for dialogs of all kinds,
 * taken from the front.
 */
import type { Dialogs, MessageBox, ShellWindow } from '#desktop/shell.ts'
import { soon } from './clock.ts'

/** What a person does with a dialog: a button by its text, a path, or null to close it. */
export type DialogAnswer = string | null

/** A dialog as the person sees it. */
export interface AskedDialog {
  readonly kind: 'message' | 'folder' | 'file' | 'save'
  readonly on: ShellWindow | null
  /** Title, message, detail and buttons of a message; title, start and kinds of the others. */
  readonly options: Readonly<Partial<MessageBox> & Record<string, unknown>>
  readonly open: boolean
  answer(answer: DialogAnswer): Promise<void>
}

export function createFakeDialogs(ready: () => boolean) {
  const asked: AskedDialog[] = []
  const planned: DialogAnswer[] = []

  async function ask<Result>(
    kind: AskedDialog['kind'],
    on: ShellWindow | null,
    options: object,
    read: (answer: DialogAnswer) => Result,
    signal?: AbortSignal,
  ): Promise<Result> {
    await soon()
    if (!ready()) throw new Error('There are no dialogs before the shell is ready.')
    // Settles as if closed by the person, and never shows in asked.
    if (signal?.aborted || on?.closed) return read(null)
    return new Promise<Result>((done, failed) => {
      let open = true
      const close = (answer: DialogAnswer) => {
        if (!open) return
        // Reading comes before open is cleared: a button that doesn't exist throws here, and a
        // dialog answered by hand stays open for another try.
        const result = read(answer)
        open = false
        done(result)
      }
      const { signal: _, ...shown } = options as { signal?: AbortSignal }
      asked.push({
        kind,
        on,
        options: shown,
        get open() {
          return open
        },
        async answer(answer) {
          if (!open) throw new Error('That dialog is closed.')
          close(answer)
          await soon()
        },
      })
      signal?.addEventListener('abort', () => close(null), { once: true })
      on?.onClosed(() => close(null))
      if (planned.length > 0) {
        void soon().then(() => {
          try {
            close(planned.shift()!)
          } catch (error) {
            // A wrong plan fails the one who asked; otherwise that promise would stay open.
            open = false
            failed(error)
          }
        })
      }
    })
  }

  const host: Dialogs = {
    message: (on, box) =>
      ask(
        'message',
        on,
        box,
        (answer) => {
          // With Quit, Cancel and Later, closing gives 1 if cancel is 1, and 2, the last, if none
          // is named.
          if (answer === null) return box.cancel ?? box.buttons.length - 1
          const button = box.buttons.indexOf(answer)
          if (button < 0) throw new Error(`"${box.message}" has no button "${answer}", only: ${box.buttons.join(', ')}`)
          return button
        },
        box.signal,
      ),
    chooseFolder: (on, options = {}) => ask('folder', on, options, (answer) => answer),
    chooseFile: (on, options = {}) => ask('file', on, options, (answer) => answer),
    /** One path a line. */
    chooseFiles: (on) => ask('file', on, {}, (answer) => answer?.split('\n') ?? []),
    save: (on, options) => ask('save', on, options, (answer) => answer),
  }
  return { host, asked, plan: (...answers: DialogAnswer[]) => void planned.push(...answers) }
}
