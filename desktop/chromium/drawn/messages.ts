import type { MessageSays, ShownMessage } from '#core/drawn/messages.ts'
import type { Dialogs, MessageBox, ShellWindow } from '#desktop/shell.ts'
import type { OwnDialogs } from './ownDialog.ts'

const width = 460
/** With the room above it. */
const fieldHeight = 52

/** Near enough that the window seldom changes when its text has been laid out. */
function guessHeight({ message, detail = '' }: MessageBox): number {
  const lines = (text: string, letters: number) =>
    text.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / letters)), 0)
  return 88 + lines(message, 44) * 26 + (detail ? 4 + lines(detail, 60) * 20 : 0)
}

export function createMessages(ask: OwnDialogs): Pick<Dialogs, 'message' | 'askText'> {
  async function show(on: ShellWindow | null, box: MessageBox, text: string | null) {
    const last = Math.max(0, box.buttons.length - 1)
    const known = (button: number | undefined, otherwise: number) =>
      button !== undefined && Number.isInteger(button) && button >= 0 && button <= last ? button : otherwise
    const cancel = known(box.cancel, last)
    const standard = known(box.default, 0)
    const height = guessHeight(box) + (text === null ? 0 : fieldHeight)
    const answer = await ask(on, {
      document: 'message.html',
      title: () => box.title,
      size: { width, height },
      closed: { button: cancel, text: '' },
      signal: box.signal,
      talk: ({ look, words, send, setHeight, answer }) => {
        const shown: ShownMessage = {
          look,
          kind: box.kind,
          kindName: words[box.kind],
          message: box.message,
          detail: box.detail ?? '',
          text,
          buttons: box.buttons.length ? box.buttons : [words.ok],
          default: standard,
          cancel,
        }
        return (message) => {
          const said = message as MessageSays
          if (said.kind === 'ready') send(shown)
          else if (said.kind === 'height') setHeight(said.height)
          else answer({ button: known(said.button, cancel), text: said.text })
        }
      },
    })
    return { ...answer, isStandard: answer.button === standard }
  }

  return {
    message: async (on, box) => (await show(on, box, null)).button,
    async askText(on, box) {
      const { isStandard, text } = await show(on, box, box.text)
      return isStandard ? text : null
    },
  }
}
