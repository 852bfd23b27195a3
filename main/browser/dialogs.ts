/**
 * What a page asks of the person waits in its tab. The pane asks it in the page's place, so that nothing else of the window
 * stands still.
 */
import type { BrowserCommand, BrowserQuestion } from '#core/records/browser.ts'
import type { Shell, ShellWindow, WebDialog, WebView } from '#desktop/shell.ts'
import { cleanText, readWebUrl } from './addresses.ts'
import { cleanMessage } from './console.ts'
import type { Question, Tab } from './tab.ts'

type About = Pick<BrowserQuestion, 'id' | 'kind'> & Partial<BrowserQuestion>

export const hostOf = (view: WebView) => cleanText(readWebUrl(view.url)?.host ?? '', 255)

export function ask(tab: Tab, view: WebView, about: About, answer: Question['answer']) {
  tab.questions.push({ shown: { from: hostOf(view), message: '', text: '', again: false, ...about }, answer })
}

export function askDialog(tab: Tab, view: WebView, id: string, { kind, message, text, answer }: WebDialog) {
  tab.dialogs++
  const words = { message: cleanMessage(message), text: text.slice(0, 20_000) }
  ask(tab, view, { id, kind, ...words, again: tab.dialogs > 1 }, answer)
}

/** Files that were given stay, whatever comes of their page. */
export const isDialog = ({ shown }: Question) => shown.kind !== 'downloads'

export function answerQuestion(
  tab: Tab | null,
  { question, accept, text, silence }: Extract<BrowserCommand, { op: 'answer' }>,
) {
  const found = tab?.questions.find(({ shown }) => shown.id === question)
  if (!tab || !found) return
  tab.questions = tab.questions.filter((one) => one !== found)
  if (silence) tab.silent = true
  found.answer(accept, text)
}

/** A document is gone, or left: what it wanted to know isn't answered any more. */
export function dismissDialogs(tab: Tab) {
  const open = tab.questions.filter(isDialog)
  tab.questions = tab.questions.filter((one) => !isDialog(one))
  for (const { answer } of open) answer(false)
  return open.length > 0
}

export async function chooseFiles(
  { dialogs }: Pick<Shell, 'dialogs'>,
  on: ShellWindow,
  { multiple, choose }: { multiple: boolean; choose(files: string[]): void },
): Promise<void> {
  const one = async () => [await dialogs.chooseFile(on)].filter((file) => file !== null)
  const files = await (multiple ? dialogs.chooseFiles(on) : one()).catch(() => [])
  if (files.length > 0) choose(files)
}
