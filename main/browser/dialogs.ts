/** What a page asks of the person is asked by the application, whose window waits for the answer. */
import type { Shell, ShellWindow, WebDialog, WebView } from '#desktop/shell.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { cleanText, readWebUrl } from './addresses.ts'

interface DialogNeeds {
  shell: Pick<Shell, 'dialogs'>
  texts: Pick<HostTexts, 'hostTranslate'>
}

export async function answerDialog({ shell, texts }: DialogNeeds, on: ShellWindow, view: WebView, dialog: WebDialog) {
  const closed = new AbortController()
  const off = view.onClosed(() => closed.abort())
  const from = readWebUrl(view.url)?.host ?? ''
  const box = { kind: 'info' as const, title: from, message: from, detail: cleanText(dialog.message, 2_000) }
  const ok = texts.hostTranslate('action.ok')
  // No box of ours takes a text; a page that asks for one hears that the person gave none.
  const buttons = dialog.kind === 'confirm' ? [ok, texts.hostTranslate('action.cancel')] : [ok]
  const cancel = buttons.length - 1
  const chosen = await shell.dialogs
    .message(on, { ...box, buttons, default: 0, cancel, signal: closed.signal })
    .catch(() => cancel)
  off()
  dialog.answer(dialog.kind !== 'prompt' && chosen === 0)
}

export async function chooseFiles(
  { shell }: DialogNeeds,
  on: ShellWindow,
  chooser: { choose(files: string[]): void },
): Promise<void> {
  const file = await shell.dialogs.chooseFile(on).catch(() => null)
  if (file) chooser.choose([file])
}
