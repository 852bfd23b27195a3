/**
 * Questions before the application has its data folder, which may be another's: they are asked in a folder of their own,
 * gone with the answer.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { MessageBox, Shell, StartSwitches } from '#desktop/shell.ts'

export type ShowStartupDialog = (
  question: Pick<MessageBox, 'message' | 'detail' | 'buttons'> & { kind?: MessageBox['kind'] },
  switches?: StartSwitches,
) => Promise<number>

/** `openShell` makes a shell that keeps its data in a folder and leaves this process alone when it ends. */
export const createStartupDialog =
  (openShell: (dataFolder: string) => Pick<Shell, 'app' | 'dialogs'>): ShowStartupDialog =>
  async ({ kind = 'warning', message, detail, buttons }, switches) => {
    const folder = mkdtempSync(join(tmpdir(), 'ridavuz-question-'))
    const shell = openShell(folder)
    const last = buttons.length - 1
    try {
      const started = await shell.app.start(switches)
      if (started.kind === 'ready') {
        const box: MessageBox = { kind, title: 'Ridavuz', message, detail, buttons, default: 0, cancel: last }
        return await shell.dialogs.message(null, box)
      }
      console.error([message, detail, started.message].join('\n'))
      return last
    } finally {
      await shell.app.exit(0)
      rmSync(folder, { recursive: true, force: true })
    }
  }
