/*
 * Turns a message box into a plan for a dialog window and answers with the index of a button. The
 * document gets its content once it says 'ready', then reports its height or the button pressed.
 * Button numbers from the caller and from the document pass the same range check.
 */
import type { MessageSays, ShownMessage } from '#core/drawn/messages.ts'
import type { MessageBox, ShellWindow } from '#desktop/shell.ts'
import type { OwnDialogs } from './ownDialog.ts'

const width = 460

/** Near enough that the window seldom changes when its text has been laid out. */
function guessHeight({ message, detail = '' }: MessageBox): number {
  const lines = (text: string, letters: number) =>
    text.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / letters)), 0)
  // An empty line still counts as one. A message of 50 letters takes two lines, so 88 + 52 = 140;
  // a detail of 10 letters adds 24.
  return 88 + lines(message, 44) * 26 + (detail ? 4 + lines(detail, 60) * 20 : 0)
}

export function createMessages(ask: OwnDialogs) {
  return (on: ShellWindow | null, box: MessageBox): Promise<number> => {
    // Without buttons this is 0, the index of the single OK button shown instead. With three, a
    // missing or invalid `cancel` becomes 2.
    const last = Math.max(0, box.buttons.length - 1)
    const known = (button: number | undefined, otherwise: number) =>
      button !== undefined && Number.isInteger(button) && button >= 0 && button <= last ? button : otherwise
    const cancel = known(box.cancel, last)
    return ask(on, {
      document: 'message.html',
      title: () => box.title,
      size: { width, height: guessHeight(box) },
      closed: cancel,
      signal: box.signal,
      talk: ({ look, words, send, setHeight, answer }) => {
        const shown: ShownMessage = {
          look,
          kind: box.kind,
          kindName: words[box.kind],
          message: box.message,
          detail: box.detail ?? '',
          buttons: box.buttons.length ? box.buttons : [words.ok],
          default: known(box.default, 0),
          cancel,
        }
        return (message) => {
          const said = message as MessageSays
          if (said.kind === 'ready') send(shown)
          else if (said.kind === 'height') setHeight(said.height)
          else answer(known(said.button, cancel))
        }
      },
    })
  }
}
