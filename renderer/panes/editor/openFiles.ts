/** The files that have a tab, each made when it is first looked at. */
import { createOpenFile, type OpenFile } from './openFile.ts'
import type { EditorPlace } from './place.ts'

export interface OpenFiles {
  of(path: string): OpenFile
  forget(path: string): void
  /** Another conversation goes on with them, in the same folder. */
  moveTo(place: EditorPlace): void
}

export function createOpenFiles(first: EditorPlace, onSaved: () => void): OpenFiles {
  let place = first
  const files = new Map<string, OpenFile>()
  return {
    of(path) {
      const file = files.get(path) ?? createOpenFile(() => place, path, onSaved)
      files.set(path, file)
      return file
    },
    forget(path) {
      const file = files.get(path)
      if (file) file.isClosed = true
      files.delete(path)
    },
    moveTo(next) {
      place = next
    },
  }
}
