/** The files that have a tab, each made when it is first looked at. */
import { createOpenFile, type OpenFile } from './openFile.ts'
import type { EditorPlace } from './place.ts'

export interface OpenFiles {
  of(path: string): OpenFile
  forget(path: string): void
}

export function createOpenFiles(place: EditorPlace, onSaved: () => void): OpenFiles {
  const files = new Map<string, OpenFile>()
  return {
    of(path) {
      const file = files.get(path) ?? createOpenFile(place, path, onSaved)
      files.set(path, file)
      return file
    },
    forget: (path) => void files.delete(path),
  }
}
