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
  const [ok, cancel] = [texts.hostTranslate('action.ok'), texts.hostTranslate('action.cancel')]
  const buttons = dialog.kind === 'alert' ? [ok] : [ok, cancel]
  const asked = { ...box, buttons, default: 0, cancel: buttons.length - 1, signal: closed.signal }
  if (dialog.kind === 'prompt') {
    const text = await shell.dialogs.askText(on, { ...asked, text: dialog.text }).catch(() => null)
    dialog.answer(text !== null, text ?? undefined)
  } else dialog.answer((await shell.dialogs.message(on, asked).catch(() => asked.cancel)) === 0)
  off()
}

export async function chooseFiles(
  { shell }: DialogNeeds,
  on: ShellWindow,
  { multiple, choose }: { multiple: boolean; choose(files: string[]): void },
): Promise<void> {
  const { dialogs } = shell
  const one = async () => [await dialogs.chooseFile(on)].filter((file) => file !== null)
  const files = await (multiple ? dialogs.chooseFiles(on) : one()).catch(() => [])
  if (files.length > 0) choose(files)
}
