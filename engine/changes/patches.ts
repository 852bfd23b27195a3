/** What a change looks like, as git tells it. */
import type { ChangedFile } from './records.ts'

/** Up to the end of a line, with the mark that there is more. */
export function cutPatch(diff: string | null, most: number): Pick<ChangedFile, 'diff' | 'cut'> {
  if (!diff || diff.length <= most) return { diff }
  return { diff: diff.slice(0, diff.lastIndexOf('\n', most) + 1) || null, cut: true }
}

/** Of a new file all lines are added. */
export function newFile(path: string, text: string) {
  const lines = text.split('\n')
  const isOpen = lines.at(-1) !== ''
  if (!isOpen) lines.pop()
  if (!lines.length) return { diff: null, added: 0 }
  const head = `diff --git a/${path} b/${path}\nnew file mode 100644\n--- /dev/null\n+++ b/${path}\n`
  const end = isOpen ? '\\ No newline at end of file\n' : ''
  const body = lines.map((line) => `+${line}\n`).join('')
  return { diff: `${head}@@ -0,0 +1,${lines.length} @@\n${body}${end}`, added: lines.length }
}
