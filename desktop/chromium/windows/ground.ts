/**
 * What a window shows before its page paints. The browser takes that colour from its theme, so the shell gives it one:
 * a dark application doesn't begin with a white flash. Only the moment before the browser's own first frame is out of
 * reach: X fills it with the window colour of the system's theme, the very one by which pages learn light or dark.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Session } from '#desktop/chromium/pipe/connection.ts'

/** "#0b1020" as red, green and blue; white for what is no such colour. */
export function rgbOf(color: string): [number, number, number] {
  const parts = /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i.exec(color)?.slice(1) ?? ['ff', 'ff', 'ff']
  return parts.map((part) => Number.parseInt(part, 16)) as [number, number, number]
}

/** The answer gives windows that open from now on their ground. The browser remembers it from one start to the next. */
export function createGround(root: Session, profileFolder: string) {
  const folder = join(profileFolder, 'RidavuzTheme')
  const file = join(folder, 'manifest.json')
  let last = ''
  try {
    last = readFileSync(file, 'utf8')
  } catch {
    // The first start.
  }
  return async (color: string) => {
    const rgb = rgbOf(color)
    const colors = { ntp_background: rgb, frame: rgb, frame_inactive: rgb, toolbar: rgb }
    const theme = { manifest_version: 3, name: 'Ridavuz colours', version: '1', theme: { colors } }
    const text = JSON.stringify(theme)
    if (text === last) return
    last = text
    try {
      mkdirSync(folder, { recursive: true })
      writeFileSync(file, text)
      await root.send('Extensions.loadUnpacked', { path: folder })
    } catch {
      // Then it begins in the browser's own colour.
    }
  }
}
